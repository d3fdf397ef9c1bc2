-- The administrator's e-mail address.
CREATE TABLE administrator (object_type LONG PRIMARY KEY, Object_ID TEXT(255) COLLATE NOCASE);
INSERT INTO administrator VALUES (1, '');
