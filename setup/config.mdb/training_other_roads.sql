-- How another program would reach the training folders. The console stores them, and nothing of the suite reads them.
CREATE TABLE webdav_settings (
  id LONG PRIMARY KEY,
  url TEXT(255) COLLATE NOCASE,
  username TEXT(255) COLLATE NOCASE,
  password TEXT(510) COLLATE NOCASE  -- scrambled, with the key of imap_settings
);
INSERT INTO webdav_settings VALUES (1, '', '', '');

CREATE TABLE webservices_settings (
  id LONG PRIMARY KEY,
  url TEXT(255) COLLATE NOCASE,
  username TEXT(255) COLLATE NOCASE,
  password TEXT(510) COLLATE NOCASE
);
INSERT INTO webservices_settings VALUES (1, '', '', '');
