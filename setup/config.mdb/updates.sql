-- What is kept up to date from a server, a row each. The interval of phishupdate is in minutes, that of bayesian in
-- hours.
CREATE TABLE au_profiles (
  Id TEXT(50) COLLATE NOCASE PRIMARY KEY,
  localpath TEXT(255) COLLATE NOCASE,
  enabled LONG,
  interval LONG,
  enablenotifyonfail LONG,
  enablenotifyonsuccess LONG,
  currentversion TEXT(50) COLLATE NOCASE,
  lastattemptresult LONG,
  lastsuccessfuldownload BIGINT,
  remotepath TEXT(255) COLLATE NOCASE DEFAULT '',  -- the folder on the server
  filename TEXT(255) COLLATE NOCASE DEFAULT '',
  filename2 TEXT(255) COLLATE NOCASE DEFAULT ''    -- what the names of revision files begin with
);
INSERT INTO au_profiles
  VALUES ('phishupdate', '{folder}/updates/phishing', 0, 15, 1, 0, '0', -1, 0, '/quillon', 'phishlist', 'phishrev');
INSERT INTO au_profiles
  VALUES ('bayesian', '{folder}/updates/tokens', 0, 24, 1, 0, '0', -1, 0, '/quillon', 'spam.zip', '');

-- The update servers. Type 1 is a web server, 0 one for FTP.
CREATE TABLE au_servers (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  server TEXT(255) COLLATE NOCASE DEFAULT '',
  port LONG DEFAULT 80,
  user TEXT(255) COLLATE NOCASE DEFAULT '',
  password TEXT(255) COLLATE NOCASE DEFAULT '',
  preferred LONG DEFAULT 0,
  type LONG DEFAULT 1
);

-- source is the type of the servers that the console uses, mode 1 asks for active FTP, and consec_failures is the
-- number of failed checks after which the administrator gets a mail.
CREATE TABLE au_settings (id LONG PRIMARY KEY, source LONG, mode LONG, consec_failures LONG);
INSERT INTO au_settings VALUES (1, 1, 0, 3);

-- The check for patches, with its interval in hours.
CREATE TABLE patches (id LONG PRIMARY KEY, enable LONG, interval LONG);
INSERT INTO patches VALUES (1, 0, 24);
