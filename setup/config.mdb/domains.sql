-- The domains whose mail is the user's own. A list: it starts empty.
CREATE TABLE DOMAIN_LIST (
  entry TEXT(255) COLLATE NOCASE
);
