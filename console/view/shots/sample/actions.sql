UPDATE actions
  SET actionsflag = 0x6C, movetoexchangefolder = 'Suspect', forwardtoemail = 'spam@example.com', logfile = '/var/log/spam.txt'
  WHERE stringid IN ('blacklist', 'global');
