-- The training folders. They are off in a new installation.
CREATE TABLE pf_config (
  id LONG PRIMARY KEY,
  enabled LONG,
  timeout LONG,   -- minutes between two passes
  select_pf LONG  -- 1: the folders lie in the installation; 2: on the server of imap_settings
);
INSERT INTO pf_config VALUES (1, 0, 60, 1);

CREATE TABLE imap_settings (
  id LONG PRIMARY KEY,
  server TEXT(255) COLLATE NOCASE,
  username TEXT(255) COLLATE NOCASE,
  password TEXT(510) COLLATE NOCASE,  -- scrambled
  port LONG,
  usessl LONG
);
INSERT INTO imap_settings VALUES (1, '', '', '', 993, 1);
