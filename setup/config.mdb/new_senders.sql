-- Mail from senders whom no list knows. A new installation does nothing about it.
CREATE TABLE edt (id LONG PRIMARY KEY, firstsender LONG, firstsender_mimeexceptions LONG);
INSERT INTO edt VALUES (1, 0, 0);

-- Recipients to whom strangers may write. Whoever adds one allots its id.
CREATE TABLE firstsender_mimeexceptionlist (id LONG, entry TEXT(255) COLLATE NOCASE);
CREATE INDEX firstsender_mimeexceptionlist_entry ON firstsender_mimeexceptionlist (entry);
