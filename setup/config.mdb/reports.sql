-- The users whom the reports leave out.
CREATE TABLE merge_exclude_users (entry TEXT(255) COLLATE NOCASE);

-- The administrator's digest, and that of the recipients. outside/attendant/digest_settings.h says what the numbers
-- mean.
CREATE TABLE digest (
  admin_enabled LONG,
  admin_when LONG,
  admin_day LONG,
  admin_time LONG,
  admin_counts LONG,
  admin_distribution LONG,
  admin_format LONG,
  recips_enabled LONG,
  recips_when LONG,
  recips_day LONG,
  recips_time LONG,
  recips_counts LONG,
  recips_distribution LONG,
  recips_list LONG,
  recips_format LONG,
  recips_reciplist LONG
);
INSERT INTO digest VALUES (0, 1, 0, 7, 1, 1, 1, 0, 1, 0, 7, 1, 1, 1, 1, 2);

CREATE TABLE digest_recipients (id INTEGER PRIMARY KEY, email TEXT(255) COLLATE NOCASE);
