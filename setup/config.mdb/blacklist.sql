-- The addresses whose mail is spam, with the types of antispam2_whitelist. It is empty at first.
CREATE TABLE antispam2_blacklist (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  entry TEXT(255) COLLATE NOCASE,
  type LONG,
  description TEXT(255) COLLATE NOCASE
);
CREATE INDEX antispam2_blacklist_entry ON antispam2_blacklist (entry);

CREATE TABLE antispam2 (id LONG PRIMARY KEY, checkblacklist LONG);
INSERT INTO antispam2 VALUES (1, 1);
