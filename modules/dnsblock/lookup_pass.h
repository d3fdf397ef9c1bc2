// One mail's questions to the block lists. All lists are asked at once, each for one address after the other.
#pragma once

#include <span>

#include "modules/dnsblock/settings.h"

namespace dnsblock {

struct BlockList {
  std::string zone;
  ListType type;
};

struct Address {
  std::string text;
  std::string reversed;  // as it stands in front of a zone
};

// Those that lists can be asked for, each once.
std::vector<Address> AskableAddresses(const std::vector<std::string>& texts);

enum class LookupResult { kNone, kFailed, kNotListed, kListed };

struct DnsLookupJob {
  const BlockList& list;
  LookupResult result = LookupResult::kNone;  // of its last question
  std::string listed_address = {};
};

// A job for each list. It returns when a list has named an address and all lists before it are through, or else when
// all are. What was still being asked then has no result.
std::vector<DnsLookupJob> RunLookupPass(const framework::CModuleContext& context, const std::string& dns_server,
                                        std::span<const BlockList> lists, std::span<const Address> addresses);

}  // namespace dnsblock
