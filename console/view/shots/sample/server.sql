UPDATE administrator SET Object_ID = 'postmaster@example.com';
UPDATE edt SET notperimetersmtp = 1;
INSERT INTO perimetersmtpservers VALUES ('192.0.2.25', 'Gateway', 2), ('2001:db8::25', 'Gateway, second line', 3);
INSERT INTO au_servers (server, port) VALUES ('https://updates.example.com', 443);
UPDATE proxy_settings SET proxy_enabled = 1, proxy_address = 'proxy.example.com';
UPDATE dirrobot_config SET enable = 1, passwd = 'sesame';
ATTACH (SELECT replace(file, 'config.mdb', 'userlist.mdb') FROM pragma_database_list WHERE seq = 0) AS users;
INSERT INTO users.usertable VALUES ('ann', 'ann@example.com'), ('bob', 'bob@example.com'), ('pm', 'postmaster@example.com');
INSERT INTO dirrobot_users VALUES ('ann', 1, 1, 1, 1), ('pm', 1, 1, 1, 1);
