-- The domains whose mail is the user's own.
CREATE TABLE DOMAIN_LIST (
  entry TEXT(255) COLLATE NOCASE,
  description TEXT(255) COLLATE NOCASE
);
INSERT INTO DOMAIN_LIST VALUES ('localhost', 'This machine');
