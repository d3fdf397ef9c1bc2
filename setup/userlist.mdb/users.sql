-- The users of the mail server, when no directory is asked for them.
CREATE TABLE usertable (
  ID TEXT(50) COLLATE NOCASE,  -- by which other settings name him; whoever is added without one gets one
  mail TEXT(255) COLLATE NOCASE
);
CREATE INDEX usertable_mail ON usertable (mail);
CREATE INDEX usertable_id ON usertable (ID);

-- Whoever is removed and added again is the same user to all settings that name him.
CREATE TABLE formerusers (mail TEXT(255) COLLATE NOCASE PRIMARY KEY, ID TEXT(50) COLLATE NOCASE);
CREATE INDEX formerusers_id ON formerusers (ID);
CREATE TRIGGER usertable_removed AFTER DELETE ON usertable WHEN old.mail > '' AND old.ID > '' BEGIN
  INSERT OR REPLACE INTO formerusers (mail, ID) VALUES (old.mail, old.ID);
END;
-- Not so where his ID has gone on to another address.
CREATE TRIGGER usertable_moved AFTER INSERT ON usertable WHEN new.ID > '' BEGIN
  DELETE FROM formerusers WHERE ID = new.ID;
END;
CREATE TRIGGER usertable_added AFTER INSERT ON usertable WHEN ifnull(new.ID, '') = '' AND new.mail > '' BEGIN
  UPDATE usertable SET ID = coalesce(
    (SELECT ID FROM formerusers WHERE mail = new.mail),
    lower(printf('%s-%s-%s-%s-%s', hex(randomblob(4)), hex(randomblob(2)), hex(randomblob(2)), hex(randomblob(2)),
      hex(randomblob(6))))) WHERE rowid = new.rowid;
END;
