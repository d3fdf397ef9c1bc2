-- Where the logging databases are: 1 has verdicts and mail, 2 and 3 archived inbound and outbound mail. dbbackend is 0
-- for the file dbpath and 1 for a PostgreSQL server.
CREATE TABLE datalogdb (
  id LONG PRIMARY KEY,
  dbbackend LONG,
  dbpath LONGTEXT COLLATE NOCASE,
  dbserver TEXT(255) COLLATE NOCASE,
  dbdatabase TEXT(255) COLLATE NOCASE,
  dbuser TEXT(255) COLLATE NOCASE,
  dbpass TEXT(255) COLLATE NOCASE,  -- scrambled
  enableretention LONG,
  retentionperiod LONG  -- months
);
INSERT INTO datalogdb VALUES
  (1, 0, '{folder}/Data/reports.mdb', '', '', '', '', 0, 12),
  (2, 0, '{folder}/Data/archive.mdb', '', '', '', '', 0, 12),
  (3, 0, '{folder}/Data/archive.mdb', '', '', '', '', 0, 12);
