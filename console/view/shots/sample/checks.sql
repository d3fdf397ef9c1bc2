UPDATE edt SET greylist = 1, surbl = 1, dynipcheck_enabled = 1, dynip_server = 'dynamic.example.org';
INSERT INTO GREYLISTING_EXCLUSIONS (String, Type) VALUES
  ('*@bank.example', 1), ('alerts@monitor.example', 1), ('support@example.com', 2),
  ('192.0.2.25', 0), ('198.51.100.0/24', 0), ('2001:db8::/32', 0);
UPDATE antispam2 SET checkopenrelay = 1;
INSERT INTO antispam2_openrelay VALUES (2, 'servers.example.org', 1, 0), (3, 'relays.example.net', 1, 1),
  (4, 'strict.example.net', 0, 2);
INSERT INTO surbl (entry, enabled, priority) VALUES ('links.example.org', 1, 0), ('fresh.example.net', 0, 1);
UPDATE spfmain SET rejlevel = 2, ipallow = 1, recipwhitelist = 1;
INSERT INTO spfipwlist VALUES ('192.0.2.0/24', 'Our office'), ('198.51.100.7', 'Forwards from the old provider');
INSERT INTO spfrecwlist VALUES ('abuse@example.com', ''), ('@partner.example', 'Their record is faulty');
UPDATE recipcheck SET enabled = 1;
