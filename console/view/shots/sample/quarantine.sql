UPDATE digest SET admin_enabled = 1, recips_enabled = 1, recips_when = 2, recips_day = 1;
INSERT INTO digest_recipients (email) VALUES ('sales@example.com'), ('info@example.com'), ('Jobs@example.com');
UPDATE Quarantine SET UserQuarEnabled = 1, UserQuarUseUsersInList = 1, UserQuarSchedFri = '000000001111111111000000',
  UserQuarSchedSat = '000000000000000000000000', UserQuarSchedSun = '000000000000000000000000';
INSERT INTO QuarantineUserList VALUES ('ann@example.com'), ('bob@example.com');
INSERT INTO QuarantineAdmins VALUES ('example.com\ann', 0), ('example.com\helpdesk', 1);
