// The address at which the tests' servers listen.
#pragma once

#include <arpa/inet.h>

#include <system_error>

#include "platform/text/types.h"

namespace testing_support {

inline sockaddr_in Loopback(WORD port) {
  return {.sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
}

// Makes a TCP socket listen, by default at any port that is free, and gives the port. Throws when it is taken.
inline WORD ListenOnLoopback(int socket, WORD port = 0) {
  sockaddr_in address = Loopback(port);
  auto* const name = reinterpret_cast<sockaddr*>(&address);
  socklen_t size = sizeof address;
  if (bind(socket, name, size) != 0 || listen(socket, SOMAXCONN) != 0 || getsockname(socket, name, &size) != 0) {
    throw std::system_error(errno, std::generic_category(), "No free port");
  }
  return ntohs(address.sin_port);
}

}  // namespace testing_support
