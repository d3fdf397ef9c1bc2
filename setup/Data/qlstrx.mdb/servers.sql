-- The exchange of lists and tokens between servers; see docs/servers.md. A new installation takes no part in it.
-- A flag counts only when it is exactly 1.
CREATE TABLE jobsvc (
  id LONG PRIMARY KEY,
  slave_enabled LONG DEFAULT 0,
  master_enabled LONG DEFAULT 0,
  autotrx_enabled LONG DEFAULT 0,  -- a slave uploads and downloads by its timers
  credentials_enabled LONG DEFAULT 0,
  upload_period_hrs LONG DEFAULT 0,  -- 0 for no timer
  download_period_hrs LONG DEFAULT 0,
  merge_period_mins LONG DEFAULT 0,

  workingdir TEXT(255) COLLATE NOCASE DEFAULT 'Data/transfer/',  -- a slave empties it at each run
  datadir TEXT(255) COLLATE NOCASE DEFAULT 'Data/',
  bspfile TEXT(255) COLLATE NOCASE DEFAULT 'weights.bsp',  -- the Bayesian filter's weights file, in datadir
  blacklistxmlfile TEXT(255) COLLATE NOCASE DEFAULT 'blacklist.xml',
  whitelistxmlfile TEXT(255) COLLATE NOCASE DEFAULT 'whitelist.xml',
  autoallowxmlfile TEXT(255) COLLATE NOCASE DEFAULT 'autoallow.xml',
  compression_factor LONG DEFAULT 0,  -- not used

  remote_url TEXT(255) COLLATE NOCASE DEFAULT '',  -- of the master, without the port
  remote_port LONG DEFAULT 8025,
  username TEXT(255) COLLATE NOCASE DEFAULT '',  -- both are scrambled
  password TEXT(255) COLLATE NOCASE DEFAULT '',
  remote_updatesfile TEXT(255) COLLATE NOCASE DEFAULT 'updates.txt',
  remote_updatesfile_format TEXT(255) COLLATE NOCASE
    DEFAULT '<updates><id>%s</id><downloadfile>%s</downloadfile></updates>',
  remote_virtualdir TEXT(255) COLLATE NOCASE,  -- the folder that a master publishes

  -- Written by the jobs.
  last_download_id TEXT(255) COLLATE NOCASE DEFAULT '',
  current_transfer_guid TEXT(255) COLLATE NOCASE DEFAULT '',
  last_update TEXT(255) COLLATE NOCASE DEFAULT ''
);
INSERT INTO jobsvc (id, remote_virtualdir) VALUES (1, '{folder}/Data/published');

-- A master's slaves.
CREATE TABLE servers (name TEXT(255) COLLATE NOCASE);
