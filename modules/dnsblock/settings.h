// What the administrator has chosen for the DNS block lists.
#pragma once

#include <string>
#include <vector>

#include "modules/framework/module_context.h"

namespace dnsblock {

enum class ListType { kOpenRelay = 1, kDynamicIp = 2 };

struct Lists {
  bool checks_open_relays = false;
  std::vector<std::string> open_relay_zones;
  bool checks_dynamic_ips = false;
  std::string dynamic_ip_zone;

  bool IsOn(ListType type) const { return type == ListType::kOpenRelay ? checks_open_relays : checks_dynamic_ips; }
  bool operator==(const Lists&) const = default;
};

struct Settings {
  // What cannot be read keeps its value. False when that was because of the database itself.
  bool Load(framework::CModuleContext& context);

  std::string dns_server;  // "" for the system's
  Lists lists;
  DWORD cache_life = 0;  // in milliseconds
  bool checks_all_addresses = false;
};

}  // namespace dnsblock
