-- Mail monitoring. The console keeps these tables for another program; nothing in the suite reads them.
CREATE TABLE mm_profiles (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  displayname TEXT(255) COLLATE NOCASE,
  direction LONG,  -- 0 inbound, 1 outbound
  enabled LONG,
  object_id TEXT(255) COLLATE NOCASE,
  object_type LONG
);
CREATE TABLE mm_rules (profile_id LONG, sender TEXT(255) COLLATE NOCASE, recipient TEXT(255) COLLATE NOCASE);
CREATE TABLE mm_sender_exclude (profile_id LONG, object_id TEXT(255) COLLATE NOCASE, object_type LONG);
CREATE TABLE mm_recipient_exclude (profile_id LONG, object_id TEXT(255) COLLATE NOCASE, object_type LONG);

CREATE TABLE email_archive_in_settings (id LONG PRIMARY KEY DEFAULT 1, enabled LONG);
INSERT INTO email_archive_in_settings VALUES (1, 0);
CREATE TABLE email_archive_out_settings (id LONG PRIMARY KEY DEFAULT 1, enabled LONG);
INSERT INTO email_archive_out_settings VALUES (1, 0);
