// The bytes of a name server's reply.
#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "platform/net/dns.h"

namespace net {

struct DnsReply {
  std::vector<DnsRecord> records;  // of the answer section
  DWORD negative_seconds = 0;      // how long it holds that something is missing, by the SOA record; 0 without one
};

// Nothing when the reply is broken.
std::optional<DnsReply> ReadDnsReply(std::string_view reply);

}  // namespace net
