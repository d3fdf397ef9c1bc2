// Whether a sender's domain allows the server that its mail came from.
#pragma once

#include "common/spf/check_host.h"
#include "modules/spf/log.h"
#include "platform/text/address.h"

namespace spf {

// What an evaluation goes by. It has a copy, for settings are loaded beside it.
struct LookupSettings {
  std::string dns_server = {};  // "" for the system's
  size_t most_exchangers = kMostExchangers;
  bool trusts_forwarders = false;
};

struct Query {
  std::string ip;
  std::string helo = {};  // may be empty, as the sender may
  std::string sender;
  std::vector<text::Address> recipients = {};
};

// Asks name servers, for 20 seconds at most. Nothing when the IP is no address.
std::optional<Result> Evaluate(const Query& query, const LookupSettings& settings, const Log& log);

}  // namespace spf
