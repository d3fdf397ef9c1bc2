// The address at which the tests' servers listen.
#pragma once

#include <arpa/inet.h>
#include <unistd.h>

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

inline bool ConnectToLoopback(int socket, WORD port) {
  const sockaddr_in address = Loopback(port);
  return connect(socket, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
}

inline bool TakesConnections(WORD port) {
  const int descriptor = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  const bool is_connected = ConnectToLoopback(descriptor, port);
  close(descriptor);
  return is_connected;
}

}  // namespace testing_support
