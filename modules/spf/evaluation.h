// Whether a sender's domain allows the server that its mail came from.
#pragma once

#include "modules/spf/settings.h"
#include "platform/text/address.h"

namespace spf {

struct Query {
  std::string ip;
  std::string helo;  // may be empty, as the sender may
  std::string sender;
  std::vector<text::Address> recipients = {};
};

// Asks name servers, for 20 seconds at most. Nothing when the IP is no address.
std::optional<Result> Evaluate(const Query& query, const LookupSettings& settings, const Log& log);

}  // namespace spf
