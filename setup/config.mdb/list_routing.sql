-- The mailing lists of the list server: each one's name and domain. What is appended to a list's name makes an address
-- for commands to it, such as "-subscribe".
CREATE TABLE ls_settings (listname TEXT(255) COLLATE NOCASE, domain TEXT(255) COLLATE NOCASE);
CREATE TABLE ls_mailbox (mbxname TEXT(255) COLLATE NOCASE);
