-- Where quarantined mail is kept. All else here is only stored, for the quarantine's web site and its mail to users.
-- A day of their schedule has a character for each hour.
CREATE TABLE Quarantine (
  id LONG PRIMARY KEY,
  enabled LONG,
  DBPath TEXT(255) COLLATE NOCASE,
  MaintenanceDays LONG,
  SiteId LONG,
  VirtualDirName TEXT(255) COLLATE NOCASE,
  QuarURL TEXT(255) COLLATE NOCASE,
  UserQuarEnabled LONG DEFAULT 0,
  UserQuarPreview LONG DEFAULT 0,
  UserQuarUseUsersInList LONG DEFAULT 0,
  UserQuarSchedMon TEXT(24) COLLATE NOCASE DEFAULT '111111111111111111111111',
  UserQuarSchedTue TEXT(24) COLLATE NOCASE DEFAULT '111111111111111111111111',
  UserQuarSchedWed TEXT(24) COLLATE NOCASE DEFAULT '111111111111111111111111',
  UserQuarSchedThu TEXT(24) COLLATE NOCASE DEFAULT '111111111111111111111111',
  UserQuarSchedFri TEXT(24) COLLATE NOCASE DEFAULT '111111111111111111111111',
  UserQuarSchedSat TEXT(24) COLLATE NOCASE DEFAULT '111111111111111111111111',
  UserQuarSchedSun TEXT(24) COLLATE NOCASE DEFAULT '111111111111111111111111'
);
INSERT INTO Quarantine (id, enabled, DBPath, MaintenanceDays, SiteId, VirtualDirName, QuarURL)
  VALUES (1, 0, '{folder}/Quarantine', 30, -1, 'SpamQuarantine', '');

CREATE TABLE QuarantineAdmins (Email TEXT(255) COLLATE NOCASE, type LONG);
CREATE TABLE QuarantineUserList (email TEXT(255) COLLATE NOCASE);
