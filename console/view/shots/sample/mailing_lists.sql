-- A newsletter, whose subscribers lie in config.mdb itself so that the sample needs no other file.
INSERT INTO ls_settings (listid, listname, displayname, domain, listmode, dbbackend, dbtype, dbpath, jettable)
  SELECT 'sample-1', 'news', 'Customer news', 'example.com', 1, 0, 0, file, 'news_subscribers'
  FROM pragma_database_list WHERE name = 'main';
INSERT INTO ls_settings (listid, listname, displayname, domain, listmode, dbbackend, dbtype)
  VALUES ('sample-2', 'team', 'team', 'example.com', 0, 0, 0);
INSERT INTO ls_footer VALUES ('sample-1', 1, 'To unsubscribe: news-unsubscribe@example.com',
  '<html><body>To unsubscribe: <b>news-unsubscribe@example.com</b></body></html>');
INSERT INTO ls_permissions VALUES ('sample-1', 'editor@example.com'), ('sample-1', 'marketing@example.com');
CREATE TABLE news_subscribers (email TEXT, firstname TEXT, lastname TEXT, company TEXT, unsubscribed LONG);
INSERT INTO news_subscribers VALUES ('ann@example.org', 'Ann', 'Miller', 'Miller & Sons', 0),
  ('bob@example.net', 'Bob', 'Okafor', '', 1), ('zoe@example.org', 'Zoë', 'Martin', 'Northwind', 0);
