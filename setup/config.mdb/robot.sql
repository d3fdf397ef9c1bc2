-- The robot, to which users send commands by mail. A new installation has it switched off.
CREATE TABLE dirrobot_config (
  enable LONG,
  robotaddress TEXT(255) COLLATE NOCASE,  -- in a domain that is not in DOMAIN_LIST; its mail never leaves the suite
  securitylevel LONG,                     -- above 0: only listed users may give commands
  pwdenabled LONG,                        -- whether a command needs the password
  passwd TEXT(255) COLLATE NOCASE
);
INSERT INTO dirrobot_config VALUES (0, 'robot@quillon.invalid', 1, 1, '');
