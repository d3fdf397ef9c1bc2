// The envelope of a mail that is routed. Addresses are text in the ANSI code page.
#pragma once

#include <string>
#include <vector>

#include "listrouting/listroute.h"

namespace listroute {

struct CLRouteRecipient {
  std::string address;
  DWORD flags = rcpt_no_further_action;  // bits of FLAGS_RECIPIENT
};

struct CLRouteRecipients {
  CLRouteRecipient sender;
  std::vector<CLRouteRecipient> recipients;
};

}  // namespace listroute
