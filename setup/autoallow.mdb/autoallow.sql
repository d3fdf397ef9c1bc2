-- The senders that are allowed automatically, with how often and when each was last used.
CREATE TABLE autoallow (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  entry TEXT(255) COLLATE NOCASE,
  ccounter LONG,
  tstamp DATETIME
);
