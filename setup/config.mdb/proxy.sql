-- The proxy that downloads go through. proxytype tells how to log in: 0 basic, 1 digest, else as the proxy asks.
CREATE TABLE proxy_Settings (
  id LONG PRIMARY KEY,
  proxy_enabled LONG,
  proxy_address TEXT(255) COLLATE NOCASE,
  proxy_port LONG,
  use_credentials LONG,
  proxy_username TEXT(255) COLLATE NOCASE,
  proxy_password TEXT(255) COLLATE NOCASE,  -- encrypted by SimpleEncryptW, with the setting ProxyPasswordKey
  proxytype LONG
);
INSERT INTO proxy_Settings VALUES (1, 0, '', 8080, 0, '', '', 0);
