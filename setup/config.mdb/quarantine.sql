-- Where quarantined mail is kept.
CREATE TABLE Quarantine (
  id LONG PRIMARY KEY,
  enabled LONG,
  DBPath TEXT(255) COLLATE NOCASE,
  MaintenanceDays LONG,
  SiteId LONG,
  VirtualDirName TEXT(255) COLLATE NOCASE,
  QuarURL TEXT(255) COLLATE NOCASE
);
INSERT INTO Quarantine VALUES (1, 0, '{folder}/Quarantine', 30, -1, 'SpamQuarantine', '');
