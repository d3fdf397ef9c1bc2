// What the administrator has chosen for the URL block lists.
#pragma once

#include <map>
#include <string>

#include "modules/framework/module_context.h"
#include "modules/surbl/url_cache.h"

namespace surbl {

struct Settings {
  // Whether the lists or the name server have changed. A failure is an exception; what was not read until then keeps
  // its value.
  bool Load(framework::CModuleContext& context);

  bool is_enabled = false;                   // and there is a provider
  DWORD cache_life = 0;                      // in milliseconds
  std::string dns_server;                    // "" for the system's
  std::map<LONG, std::u16string> providers;  // their zones by id
  DWORD most_hosts = 0;                      // of a mail's text, and of its HTML
  // What these lists have said through this server, under the look-ups' lock.
  std::shared_ptr<UrlCache> known = std::make_shared<UrlCache>();
};

}  // namespace surbl
