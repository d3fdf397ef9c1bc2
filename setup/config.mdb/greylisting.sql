-- Greylisting. A new installation delays nobody: greylist 1 switches it on, and -1 stops the clearing of its database
-- as well.
CREATE TABLE edt (
  id LONG PRIMARY KEY,
  greylist LONG,
  ipallow LONG
);
INSERT INTO edt VALUES (1, 0, 0);

CREATE TABLE GREYLISTING (
  id LONG PRIMARY KEY,
  greylist_db TEXT(255) COLLATE NOCASE,
  UseIPAllow YESNO,         -- whether the allow lists below count
  UseEmailWhitelist YESNO,
  LastAuthMaintenance TEXT(50) COLLATE NOCASE,
  LastTempMaintenance TEXT(50) COLLATE NOCASE
);
INSERT INTO GREYLISTING VALUES (1, '{folder}/Data/greylisting.db', -1, -1, '', '');

-- Who is never delayed: connecting addresses (type 0), senders (1) and recipients (2).
CREATE TABLE GREYLISTING_EXCLUSIONS (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  String TEXT(255) COLLATE NOCASE,
  Type LONG
);
