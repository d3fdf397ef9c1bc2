-- When another program is to rotate the logs. The suite only stores it.
CREATE TABLE Log_Settings (
  id LONG PRIMARY KEY,
  EnableLogRot LONG,
  LogRotCriteria LONG,    -- 0 by time, else by size
  LogRotTimePeriod LONG,  -- 0 each day, 1 each week, 2 each month
  LogRotSizeAmount LONG   -- in MB
);
INSERT INTO Log_Settings VALUES (1, 0, 0, 0, 10);
