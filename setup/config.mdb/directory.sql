-- The LDAP directory that knows the users. None is named in a new installation.
CREATE TABLE ldap_settings (
  id LONG PRIMARY KEY,
  enabled LONG,  -- whether the recipient check asks it in any case, whatever UserMode says
  server TEXT(255) COLLATE NOCASE,
  port LONG,
  protoversion LONG,
  basedn TEXT(255) COLLATE NOCASE,  -- empty: the server's first naming context
  ssl LONG,                         -- other than 0: ldaps
  bind_method LONG,                 -- 0: anonymous, 1: with user and password
  user TEXT(255) COLLATE NOCASE,
  password LONGTEXT COLLATE NOCASE  -- scrambled
);
INSERT INTO ldap_settings VALUES (1, 0, '', 389, 3, '', 0, 0, '', '');
