-- SPF, DNS block lists, URL block lists and anti-phishing. A new installation has them all off, and names no list: those
-- of third parties have terms of use. Times are in milliseconds.

CREATE TABLE spfmain (
  id LONG PRIMARY KEY,
  rejlevel LONG,  -- spam is 0: nothing, 1: a fail, 2: also a soft fail, 3: all but a pass and a name server's failure
  trustedforwarder LONG,
  ipallow LONG,        -- with 1, servers of spfipwlist are not checked
  recipwhitelist LONG  -- with 1, senders and recipients of spfrecwlist are not
);
INSERT INTO spfmain VALUES (1, 0, 0, 0, 0);
CREATE TABLE spfipwlist (entry TEXT(255) COLLATE NOCASE, description TEXT(255) COLLATE NOCASE);
CREATE TABLE spfrecwlist (entry TEXT(255) COLLATE NOCASE, description TEXT(255) COLLATE NOCASE);

CREATE TABLE antispam2 (id LONG PRIMARY KEY, checkopenrelay LONG, orcachettl LONG);
INSERT INTO antispam2 VALUES (1, 0, 345600000);

-- Zones that list servers. They count in the order in which their rows were added.
CREATE TABLE antispam2_openrelay (id LONG, entry TEXT(255) COLLATE NOCASE, enabled LONG, priority LONG);

CREATE TABLE edt (
  id LONG PRIMARY KEY,
  dynipcheck_enabled LONG,
  dynip_server TEXT(255) COLLATE NOCASE,
  surbl LONG,
  phishcheck LONG,
  phishing_keywords LONG,
  blocklist LONG,
  blocklistpath TEXT(255) COLLATE NOCASE
);
INSERT INTO edt VALUES (1, 0, '', 0, 0, 0, 0, '{folder}/Data/blocklist.txt');

-- Zones that list the domains of links.
CREATE TABLE surbl (id INTEGER PRIMARY KEY AUTOINCREMENT, entry TEXT(255) COLLATE NOCASE, enabled LONG, priority LONG);
CREATE TABLE surbl_config (id LONG PRIMARY KEY, surblcachettl LONG);
INSERT INTO surbl_config VALUES (1, 345600000);

CREATE TABLE phishcheck_config (id LONG PRIMARY KEY, phishcheckcachettl LONG);
INSERT INTO phishcheck_config VALUES (1, 345600000);
CREATE TABLE phishing_keywords (entry TEXT(255) COLLATE NOCASE);
