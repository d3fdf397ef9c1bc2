// The engine's options: as they were set, and what those mean that have an effect.
#pragma once

#include <map>
#include <set>
#include <string>

#include "common/ipaddress/ip_list.h"
#include "outside/scoring/scoring.h"
#include "platform/net/download.h"

namespace scoring {

// A domain stands for all below it too.
class DomainList {
 public:
  bool Add(std::string_view domain);  // false for a text that is none
  bool Contains(std::string_view domain) const;

 private:
  std::set<std::string, std::less<>> domains_;
};

struct Settings {
  bool enable_rules = true;
  std::vector<std::string> custom_rule_files;
  IPList approved_addresses;
  IPList blocked_addresses;
  DomainList approved_domains;
  DomainList blocked_domains;
  std::string livefeed;
  net::DownloadOptions download;
};

class Options {
 public:
  Options();

  // A value that is refused changes nothing.
  Status Set(std::string_view name, std::string_view value);
  const std::string* Find(std::string_view name) const;  // null for a name that is no option's
  const Settings& settings() const { return settings_; }

 private:
  std::map<std::string_view, std::string> values_;
  Settings settings_;
};

}  // namespace scoring
