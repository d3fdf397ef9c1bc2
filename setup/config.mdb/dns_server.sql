-- The name server that the filters ask, by address or name; by default those of the system.
CREATE TABLE dns_server (id LONG PRIMARY KEY, use_default LONG, name TEXT(255) COLLATE NOCASE);
INSERT INTO dns_server VALUES (1, 1, '');
