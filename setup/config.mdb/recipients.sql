-- The recipient check. It is off in a new installation.
CREATE TABLE recipcheck (
  id LONG PRIMARY KEY,
  enabled LONG,   -- only 1 switches it on
  threshold LONG  -- so many unknown recipients make a mail spam; so does one without a known recipient
);
INSERT INTO recipcheck VALUES (1, 0, 5);
