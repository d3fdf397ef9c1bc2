UPDATE antispam2 SET checkrecipcount = 1, checkdnslookup = 1, enable_recipientinsubject = 1, enable_charsets = 1;
INSERT INTO antispam2_charsets VALUES (5), (13);
INSERT INTO antispam2_recinsubjex VALUES ('sales@example.com'), ('info@example.com');
