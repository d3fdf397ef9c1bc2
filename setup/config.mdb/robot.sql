-- The robot, to which users send commands by mail. A new installation has it switched off.
CREATE TABLE dirrobot_config (
  enable LONG,
  robotaddress TEXT(255) COLLATE NOCASE,  -- in a domain that is not in DOMAIN_LIST; its mail never leaves the suite
  securitylevel LONG,                     -- above 0: only listed users may give commands
  pwdenabled LONG,                        -- whether a command needs the password
  passwd TEXT(255) COLLATE NOCASE         -- the robot replaces one that was typed in by its hash
);
INSERT INTO dirrobot_config VALUES (0, 'robot@quillon.invalid', 1, 1, '');

-- Who may give which commands: any number other than 0 allows them.
CREATE TABLE dirrobot_users (
  username TEXT(255) COLLATE NOCASE,  -- the identifier of a user or a group
  blist_allowed LONG,
  wlist_Allowed LONG,
  keyword_allowed LONG,
  spam_allowed LONG
);
