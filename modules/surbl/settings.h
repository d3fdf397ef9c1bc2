// What the administrator has chosen for the URL block lists.
#pragma once

#include <map>
#include <string>

#include "modules/framework/module_context.h"

namespace surbl {

struct Settings {
  // A failure is an exception; what was not read until then keeps its value.
  void Load(framework::CModuleContext& context);

  bool is_enabled = false;                   // and there is a provider
  DWORD cache_life = 0;                      // in milliseconds
  std::string dns_server;                    // "" for the system's
  std::map<LONG, std::u16string> providers;  // their zones by id
  DWORD most_hosts = 0;                      // of one text
};

}  // namespace surbl
