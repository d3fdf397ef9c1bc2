-- The scoring engine. spamscore 0 switches it off.
CREATE TABLE edt (
  id LONG PRIMARY KEY,
  spamscore LONG
);
INSERT INTO edt VALUES (1, 1);

-- Its options, a row each.
CREATE TABLE antispam2_spamscore (
  settingName TEXT(255) COLLATE NOCASE PRIMARY KEY,
  settingValue LONGTEXT COLLATE NOCASE
);

-- What is kept up to date from a server, a row each.
CREATE TABLE au_profiles (
  Id TEXT(50) COLLATE NOCASE PRIMARY KEY,
  localpath TEXT(255) COLLATE NOCASE,  -- the folder that downloads go to
  enabled LONG,
  interval LONG,
  enablenotifyonfail LONG,
  enablenotifyonsuccess LONG,
  currentversion TEXT(50) COLLATE NOCASE,
  lastattemptresult LONG,  -- -1 none yet, 0 a success, 1 the download failed, 2 what came could not be loaded
  lastsuccessfuldownload BIGINT
);
INSERT INTO au_profiles VALUES ('spamscore', '{folder}/spamscore/updates', 0, 30, 1, 0, '0', -1, 0);
