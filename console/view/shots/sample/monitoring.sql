INSERT INTO mm_profiles VALUES (1, 'Mail to sales', 0, 1, 'manager@example.com', 1);
INSERT INTO mm_rules VALUES (1, '*@*', 'sales@example.com'), (1, '*@customer.example', '*@example.com');
INSERT INTO mm_sender_exclude VALUES (1, '*@newsletter.example', 1), (1, 'doctor@surgery.example', 1);
INSERT INTO autoreplies VALUES (1, 'info@example.com', '', 0, 'info@example.com', 'We have your mail',
  'Dear [Name_From], thank you for your mail of [Date]. We will answer within two days.', '/srv/mail/prices.pdf;', 1, 0);
