// A download configuration for the folder /quillon of one web server on the loopback address, without a proxy.
#pragma once

#include "outside/updconfig/updconfig.h"
#include "platform/com/error.h"

namespace update_testing {

// After UPDL_Init.
inline updconfig::Config ConfigFor(WORD port) {
  using com::Variant;
  UpdateConfig* config = nullptr;
  com::Check(UPDL_CreateConfig(&config));
  UPDL_SetProp(config, UPTL_VALUEID_DLSOURCE, Variant(LONG(UPTL_SOURCE_HTTP)));
  UPDL_SetProp(config, UPTL_VALUEID_REMOTEPATH, Variant(u"/quillon"));
  const auto add = [&](std::initializer_list<LONG> lists, const Variant& value) {
    for (const LONG list : lists) UPDL_SetListProp(config, list, UPDL_AddList(config, list), value);
  };
  add({UPTL_LISTID_SERVER}, Variant(u"127.0.0.1"));
  add({UPTL_LISTID_PORT}, Variant(LONG(port)));
  add({UPTL_LISTID_USER, UPTL_LISTID_PASSWORD}, Variant(u""));
  add({UPTL_LISTID_PROXYENABLED, UPTL_LISTID_PROXYCREDENTIALS}, Variant(false));
  add({UPTL_LISTID_PROXYADDRESS, UPTL_LISTID_PROXYUSER, UPTL_LISTID_PROXYPASSWORD}, Variant(u""));
  add({UPTL_LISTID_PROXYPORT, UPTL_LISTID_PROXYTYPE}, Variant(0));
  return updconfig::Config(config);
}

}  // namespace update_testing
