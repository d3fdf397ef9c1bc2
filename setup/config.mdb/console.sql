-- The address of an archive's web search, which the console's node for it leads to.
CREATE TABLE awi (id LONG PRIMARY KEY, url TEXT(255) COLLATE NOCASE);
INSERT INTO awi VALUES (1, '');

-- Where a filter runs; 3 is the recipient check. With the engineid 5 it stands in no chain but that of mail whose sender
-- still waits, and the console leaves out the actions that need an accepted mail.
CREATE TABLE ase_plugins (pluginid LONG PRIMARY KEY, engineid LONG);
INSERT INTO ase_plugins VALUES (3, 1);
