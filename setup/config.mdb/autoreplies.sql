-- Auto-replies. The console keeps these tables for another program; nothing in the suite reads them.
CREATE TABLE autoreplies (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  recipient TEXT(255) COLLATE NOCASE,
  subject TEXT(255) COLLATE NOCASE,
  include_subject LONG,
  auto_reply_from TEXT(255) COLLATE NOCASE,
  auto_reply_subject TEXT(255) COLLATE NOCASE,
  auto_reply_text LONGTEXT COLLATE NOCASE,
  auto_reply_attach LONGTEXT COLLATE NOCASE,
  include_email_sent LONG,
  include_tracking_no LONG
);

CREATE TABLE autoreplies_settings (id LONG PRIMARY KEY DEFAULT 1, enabled LONG);
INSERT INTO autoreplies_settings VALUES (1, 0);
