// Whether an address is one of this machine's own, where nobody else can pose as the server that listens there.
#pragma once

#include <netinet/in.h>
#include <sys/socket.h>

#include "platform/system/local_socket.h"

namespace net {

// The system reaches its own addresses from the same ones. No name server has a say in it, and nothing is sent.
inline bool IsOnThisMachine(const sockaddr& address, socklen_t size) {
  const sys::Socket probe(socket(address.sa_family, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  sockaddr_storage own = {};
  socklen_t own_size = sizeof own;
  if (connect(probe.descriptor(), &address, size) != 0) return false;
  if (getsockname(probe.descriptor(), reinterpret_cast<sockaddr*>(&own), &own_size) != 0) return false;
  if (address.sa_family == AF_INET6) {
    const auto& there = reinterpret_cast<const sockaddr_in6&>(address).sin6_addr;
    return IN6_ARE_ADDR_EQUAL(&there, &reinterpret_cast<const sockaddr_in6&>(own).sin6_addr);
  }
  const in_addr_t there = reinterpret_cast<const sockaddr_in&>(address).sin_addr.s_addr;
  return there == reinterpret_cast<const sockaddr_in&>(own).sin_addr.s_addr || ntohl(there) >> 24 == IN_LOOPBACKNET;
}

}  // namespace net
