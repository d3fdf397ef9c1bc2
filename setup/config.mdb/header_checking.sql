-- Header checking. A new installation looks only for senders that are missing or no addresses, and for mail that
-- programs read differently; the limits of the other checks are there for whoever switches them on.
CREATE TABLE antispam2 (
  id LONG PRIMARY KEY,
  checkemptyfrom LONG,
  checkemailformat LONG,
  checkstructure LONG,
  checkrecipcount LONG,
  maxrecipcount LONG,
  checkvalidto LONG,
  enable_remoteimage LONG,
  remoteimage_bytecount LONG,  -- of the text without tags, up to which a page with pictures from elsewhere is spam
  checkdnslookup LONG,
  enable_numaddr LONG,
  numaddr LONG,
  enable_recipientinsubject LONG,
  enable_encodedip LONG,
  enable_charsets LONG,
  charsets_mode LONG  -- 0: the languages listed are refused, 1: all others are
);
INSERT INTO antispam2 VALUES (1, 1, 1, 1, 0, 50, 0, 0, 100, 0, 0, 5, 0, 0, 0, 0);

CREATE TABLE edt (id LONG PRIMARY KEY, embeddedgifblocker_enabled LONG, checkpdfspam_enabled LONG);
INSERT INTO edt VALUES (1, 0, 0);

-- Language groups by number.
CREATE TABLE antispam2_charsets (grpid LONG);

-- Addresses that may stand in a subject.
CREATE TABLE antispam2_recinsubjex (mime_email TEXT(255) COLLATE NOCASE);
