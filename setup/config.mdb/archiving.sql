-- Mail archiving. The console keeps these tables for another program; nothing in the suite reads them. The archive's
-- databases are the rows 2 and 3 of datalogdb.
CREATE TABLE archive_in (
  id LONG PRIMARY KEY DEFAULT 1,
  enabled LONG,
  archive_to_database LONG,  -- 1; anything else is the folder
  archive_attachments LONG,
  archive_path TEXT(255) COLLATE NOCASE
);
INSERT INTO archive_in VALUES (1, 0, 0, 0, '');
CREATE TABLE archive_out (
  id LONG PRIMARY KEY DEFAULT 1,
  enabled LONG,
  archive_to_database LONG,
  archive_attachments LONG,
  archive_path TEXT(255) COLLATE NOCASE
);
INSERT INTO archive_out VALUES (1, 0, 0, 0, '');
CREATE TABLE archive_exceptions (entry TEXT(255) COLLATE NOCASE);
