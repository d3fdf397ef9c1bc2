// Records for a block list's file. The openssl program makes them, as the administrator's page tells.
#pragma once

#include <cstdio>
#include <cstdlib>
#include <memory>
#include <stdexcept>
#include <string>

namespace blocklist_testing {

// A whole line. Tabs stand between the patterns.
inline std::string Record(const std::string& host, const std::string& patterns, const std::string& key = "QUILLON1") {
  setenv("key", key.c_str(), 1);
  setenv("host", host.c_str(), 1);
  setenv("patterns", patterns.c_str(), 1);
  const std::unique_ptr<FILE, int (*)(FILE*)> shell(popen(R"sh(
    salt=$(openssl rand -hex 4)
    md5() { printf %s "$1" | openssl md5 -r | cut -c1-32; }
    rc4() { openssl enc -rc4 -provider legacy -K "$(md5 "$key$salt$host")"; }
    value=$({ printf %s "$salt"; printf %s "$patterns" | rc4; } | openssl base64 -A)
    printf '%s\t%s\n' "$(md5 "$key$host" | tr a-f A-F)" "$value")sh",
                                                          "r"),
                                                    pclose);
  char line[8192];
  if (!shell || !fgets(line, sizeof line, shell.get())) throw std::runtime_error("openssl made no record");
  return line;
}

}  // namespace blocklist_testing
