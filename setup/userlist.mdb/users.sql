-- The users of the mail server, when no directory is asked for them.
CREATE TABLE usertable (
  ID TEXT(50) COLLATE NOCASE,
  mail TEXT(255) COLLATE NOCASE
);
CREATE INDEX usertable_mail ON usertable (mail);
CREATE INDEX usertable_id ON usertable (ID);
