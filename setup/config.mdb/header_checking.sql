-- Header checking. A new installation looks only for senders that are missing or no addresses, and for mail that
-- programs read differently; the limits of the other checks are there for whoever switches them on.
CREATE TABLE antispam2 (
  id LONG PRIMARY KEY,
  checkemptyfrom LONG DEFAULT 1,
  checkemailformat LONG DEFAULT 1,
  checkstructure LONG DEFAULT 1,
  checkrecipcount LONG DEFAULT 0,
  maxrecipcount LONG DEFAULT 50,
  checkvalidto LONG DEFAULT 0,
  enable_remoteimage LONG DEFAULT 0,
  remoteimage_bytecount LONG DEFAULT 100,  -- of text, up to which a page with pictures from elsewhere is spam
  checkdnslookup LONG DEFAULT 0,
  enable_numaddr LONG DEFAULT 0,
  numaddr LONG DEFAULT 5,
  enable_recipientinsubject LONG DEFAULT 0,
  enable_encodedip LONG DEFAULT 0,
  enable_charsets LONG DEFAULT 0,
  charsets_mode LONG DEFAULT 0  -- 0: the languages listed are refused, 1: all others are
);
INSERT INTO antispam2 (id) VALUES (1);

CREATE TABLE edt (id LONG PRIMARY KEY, embeddedgifblocker_enabled LONG, checkpdfspam_enabled LONG);
INSERT INTO edt VALUES (1, 0, 0);

-- Language groups by number.
CREATE TABLE antispam2_charsets (grpid LONG);

-- Addresses that may stand in a subject.
CREATE TABLE antispam2_recinsubjex (mime_email TEXT(255) COLLATE NOCASE);
