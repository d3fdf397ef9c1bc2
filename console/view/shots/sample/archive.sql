INSERT INTO archive_exceptions VALUES ('doctor@example.com'), ('newsletters.example.org');
