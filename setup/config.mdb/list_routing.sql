-- The mailing lists. The suite reads each one's name and domain; the console keeps the rest for the list server.
CREATE TABLE ls_settings (
  listname TEXT(255) COLLATE NOCASE,
  domain TEXT(255) COLLATE NOCASE,
  listid TEXT(255) COLLATE NOCASE,
  displayname TEXT(255) COLLATE NOCASE,
  enabled LONG DEFAULT 1,
  listmode LONG,  -- 0 a discussion list, 1 a newsletter
  dbbackend LONG,  -- where the subscribers are: 0 in the file dbpath, 1 on a PostgreSQL server
  dbtype LONG,  -- 0 in a table made for the list, 1 in one whose columns ls_mappings names
  dbpath LONGTEXT COLLATE NOCASE,
  dbserver TEXT(255) COLLATE NOCASE,
  dbdatabase TEXT(255) COLLATE NOCASE,
  dbuser TEXT(255) COLLATE NOCASE,
  dbpass TEXT(255) COLLATE NOCASE,  -- scrambled
  jettable LONGTEXT COLLATE NOCASE,  -- the table in the file
  sqltable LONGTEXT COLLATE NOCASE,  -- and on the server
  unsubndr LONG,  -- 1: a subscriber whose mail comes back is unsubscribed
  ndrfolder TEXT(255) COLLATE NOCASE,
  deluser LONG,
  passrequired LONG,
  password TEXT(255) COLLATE NOCASE
);
CREATE TABLE ls_footer (
  listid TEXT(255) COLLATE NOCASE,
  enabled LONG,
  footer_text LONGTEXT COLLATE NOCASE,
  footer_html LONGTEXT COLLATE NOCASE
);
CREATE TABLE ls_mappings (
  listid TEXT(255) COLLATE NOCASE,
  email TEXT(255) COLLATE NOCASE,
  firstname TEXT(255) COLLATE NOCASE,
  lastname TEXT(255) COLLATE NOCASE,
  fullname TEXT(255) COLLATE NOCASE,
  company TEXT(255) COLLATE NOCASE,
  unsubscribed TEXT(255) COLLATE NOCASE
);
CREATE TABLE ls_permissions (listid TEXT(255) COLLATE NOCASE, email TEXT(255) COLLATE NOCASE);

-- What is appended to a list's name to make an address for commands to it.
CREATE TABLE ls_mailbox (mbxname TEXT(255) COLLATE NOCASE PRIMARY KEY);
INSERT INTO ls_mailbox VALUES ('-subscribe'), ('-unsubscribe');
