// The addresses of a host, from the machine's own list or its name servers. Unlike the C library's, this look-up can be
// ended.
#pragma once

#include <sys/socket.h>

#include <string>
#include <vector>

#include "platform/net/waiting.h"

namespace net {

struct SocketAddress {
  sockaddr_storage bytes;
  socklen_t size;
};

// At least one, the most promising first; or a ConnectionError.
std::vector<SocketAddress> AddressesOf(const std::string& host, WORD port, Waiter& waiter);

}  // namespace net
