-- The account with which another program would move mail into mailboxes; only the console uses it. The password is
-- scrambled with the key of the IMAP password.
CREATE TABLE move_to_exchange (
  id LONG PRIMARY KEY,
  username TEXT(255) COLLATE NOCASE,
  password TEXT(255) COLLATE NOCASE
);
INSERT INTO move_to_exchange VALUES (1, '', '');
