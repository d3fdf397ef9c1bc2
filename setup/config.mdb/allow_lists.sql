-- The lists of addresses whose mail is always welcome. All are empty at first.
CREATE TABLE ipallow (ip TEXT(255) COLLATE NOCASE, mask TEXT(255) COLLATE NOCASE, description TEXT(255) COLLATE NOCASE);

-- Types: recipients and senders in the mail's header (0 and 1), in its envelope (2 and 3), in both (4 and 5).
CREATE TABLE antispam2_whitelist (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  entry TEXT(255) COLLATE NOCASE,
  type LONG,
  description TEXT(255) COLLATE NOCASE,
  decided TEXT(23) COLLATE NOCASE
);
CREATE INDEX antispam2_whitelist_entry ON antispam2_whitelist (entry);
-- For the servers that share their lists: where one of them allows an address and another blocks it, the later decision
-- counts. See modules/lists/decision_time.h.
CREATE TRIGGER antispam2_whitelist_decided AFTER INSERT ON antispam2_whitelist WHEN new.decided IS NULL BEGIN
  UPDATE antispam2_whitelist SET decided = strftime('%Y-%m-%d %H:%M:%f', 'now') WHERE id = new.id;
END;
CREATE TABLE antispam2 (id LONG PRIMARY KEY, checkwhitelist LONG);
INSERT INTO antispam2 VALUES (1, 1);

-- Senders are allowed automatically when users write to them; autoallow.mdb has them.
CREATE TABLE autoallowplugin (
  id LONG PRIMARY KEY,
  enable_autoallowfiltering LONG,  -- whether their mail is welcome
  enable_autoallow LONG,           -- whether more are learnt
  max_records LONG,                -- how many are kept
  max_cachesize LONG,              -- they are saved when more than so many wait,
  max_cacheelapsed LONG            -- or more than so many milliseconds have passed
);
INSERT INTO autoallowplugin VALUES (1, 1, 1, 30000, 20, 30000);
