-- The addresses whose mail is spam, with the types of antispam2_whitelist. It is empty at first.
CREATE TABLE antispam2_blacklist (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  entry TEXT(255) COLLATE NOCASE,
  type LONG,
  description TEXT(255) COLLATE NOCASE,
  decided TEXT(23) COLLATE NOCASE
);
CREATE INDEX antispam2_blacklist_entry ON antispam2_blacklist (entry);
-- For the servers that share their lists: where one of them allows an address and another blocks it, the later decision
-- counts. See modules/lists/decision_time.h.
CREATE TRIGGER antispam2_blacklist_decided AFTER INSERT ON antispam2_blacklist WHEN new.decided IS NULL BEGIN
  UPDATE antispam2_blacklist SET decided = strftime('%Y-%m-%d %H:%M:%f', 'now') WHERE id = new.id;
END;

CREATE TABLE antispam2 (id LONG PRIMARY KEY, checkblacklist LONG);
INSERT INTO antispam2 VALUES (1, 1);
