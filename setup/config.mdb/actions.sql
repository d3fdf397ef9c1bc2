-- What happens to a mail when a module has found something. A new installation tags the subject: everybody sees it, and
-- no mail is lost. The bits of actionsflag stand in outside/scanfw/actions.h.
CREATE TABLE actions (
  stringid TEXT(50) COLLATE NOCASE PRIMARY KEY,
  actionsflag LONG,
  movetofolder TEXT(255) COLLATE NOCASE,
  movetoexchangefolder TEXT(255) COLLATE NOCASE,
  forwardtoemail TEXT(255) COLLATE NOCASE,
  fakendrtemplate TEXT(255) COLLATE NOCASE,
  tagtext TEXT(255) COLLATE NOCASE,
  tagpos LONG,
  tagxheader LONG,
  logfile TEXT(255) COLLATE NOCASE,
  xheaderreason LONG
);
INSERT INTO actions (stringid, actionsflag, tagtext, tagpos, tagxheader, xheaderreason) VALUES
  ('bayesmod', 0x20, 'SPAM', 0, 0, 0),
  ('blacklist', 0x20, 'SPAM', 0, 0, 0),
  ('dnsbl', 0x20, 'SPAM', 0, 0, 0),
  ('phishcheck', 0x20, 'SPAM', 0, 0, 0),
  ('antispam1', 0x20, 'SPAM', 0, 0, 0),
  ('antispam2', 0x20, 'SPAM', 0, 0, 0),
  ('spf', 0x20, 'SPAM', 0, 0, 0),
  ('surbl', 0x20, 'SPAM', 0, 0, 0),
  ('recipchk', 0x20, 'SPAM', 0, 0, 0),
  ('spamscore', 0x20, 'SPAM', 0, 0, 0),
  ('firstsender', 0x200, '', 0, 0, 0),   -- to the inbox, and the other modules go on
  ('greylisting', 0x1000, '', 0, 0, 0),  -- the sender is asked to come again, not turned away
  ('whitelist', 0, '', 0, 0, 0),
  ('global', 0, '', 0, 0, 0);
