-- The senders that are allowed automatically, with how often and when each was last used.
CREATE TABLE autoallow (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  entry TEXT(255) COLLATE NOCASE,
  ccounter LONG,
  tstamp DATETIME
);
CREATE INDEX autoallow_entry ON autoallow (entry);
CREATE INDEX autoallow_age ON autoallow (tstamp, ccounter);
