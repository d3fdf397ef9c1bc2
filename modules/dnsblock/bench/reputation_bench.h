// What the two halves of the benchmark share.
#pragma once

// They switch all four modules on, with one zone of each kind.
constexpr const char* kAllOn[] = {
    "UPDATE spfmain SET rejlevel = 1",
    "UPDATE antispam2 SET checkopenrelay = 1",
    "UPDATE edt SET surbl = 1, phishcheck = 1, phishing_keywords = 1, blocklist = 1",
    "INSERT INTO antispam2_openrelay (entry, enabled) VALUES ('servers.test', 1)",
    "INSERT INTO surbl (entry, enabled) VALUES ('links.test', 1)",
    "INSERT INTO phishing_keywords VALUES ('mybank')",
};

void MeasureServing();
