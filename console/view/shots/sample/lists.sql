INSERT INTO antispam2_blacklist (entry, type, description) VALUES
  ('*@offers.example', 5, 'Never stops'),
  ('eve@example.net', 1, ''),
  ('*@*.lottery.example', 3, 'All its subdomains'),
  ('old-sales@example.com', 2, 'Only spam comes here');
INSERT INTO antispam2_whitelist (entry, type, description) VALUES
  ('*@partner.example', 5, 'Our supplier'),
  ('ann@example.net', 1, 'Our accountant'),
  ('abuse@example.com', 4, 'Gets spam on purpose');
INSERT INTO keywordallowbody (word) VALUES ('order number'), ('Project Blue');
INSERT INTO keywordallowsubject (word) VALUES ('ticket'), ('Project Blue');
UPDATE keywordallow SET chkbody = 1, chksubject = 1;
INSERT INTO ipallow (ip, mask, description) VALUES
  ('192.0.2.7', '255.255.255.255', 'The web shop'),
  ('198.51.100.0', '255.255.255.0', 'Branch office'),
  ('2001:db8::/32', '', 'Our own network');
INSERT INTO firstsender_mimeexceptionlist (id, entry) VALUES (2, 'sales@example.com'), (3, 'jobs@example.com');
UPDATE edt SET ipallow = 1, firstsender = 1, firstsender_mimeexceptions = 1;
