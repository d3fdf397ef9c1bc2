INSERT INTO phishing_keywords (entry) VALUES ('examplebank'), ('parcel-service'), ('webmail');
UPDATE edt SET phishing_keywords = 1;
UPDATE au_profiles SET enabled = 1, currentversion = '2026.12.1', lastattemptresult = 0,
  lastsuccessfuldownload = 134420000000000000 WHERE Id = 'spamscore';
UPDATE pf_config SET enabled = 1, select_pf = 2;
UPDATE imap_settings SET server = 'localhost', username = 'trainer';
