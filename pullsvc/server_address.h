// A mailbox's server as the configuration names it: "host", "host:port" or "pop3s://host", also with a port. An IPv6
// address stands in brackets.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "platform/text/types.h"

namespace pullsvc {

struct ServerAddress {
  std::string host;
  WORD port;
  bool begins_with_tls;

  bool operator==(const ServerAddress&) const = default;
};

std::optional<ServerAddress> ParseServerAddress(std::string_view text);

}  // namespace pullsvc
