// The bytes of a name server's reply.
#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "platform/net/dns.h"

namespace net {

// The records of the answer section; nothing when the reply is broken.
std::optional<std::vector<DnsRecord>> ReadDnsRecords(std::string_view reply);

}  // namespace net
