// The sockets of a channel of c-ares, for those who wait for them with poll.
#pragma once

#include <ares.h>
#include <poll.h>

#include <vector>

namespace net {

inline std::vector<pollfd> SocketsOf(ares_channel channel) {
  ares_socket_t descriptors[ARES_GETSOCK_MAXNUM];
  const unsigned bits = ares_getsock(channel, descriptors, ARES_GETSOCK_MAXNUM);
  std::vector<pollfd> sockets;
  for (int i = 0; i < ARES_GETSOCK_MAXNUM; ++i) {
    const short events = (bits >> i & 1 ? POLLIN : 0) | (bits >> (i + ARES_GETSOCK_MAXNUM) & 1 ? POLLOUT : 0);
    if (events) sockets.push_back({descriptors[i], events, 0});
  }
  return sockets;
}

// After the wait: serves those that are ready, and tries again what had no answer in time.
inline void ServeSockets(ares_channel channel, const std::vector<pollfd>& sockets) {
  for (const pollfd& socket : sockets) {
    if (socket.revents == 0) continue;
    ares_process_fd(channel, socket.revents & ~POLLOUT ? socket.fd : ARES_SOCKET_BAD,
                    socket.revents & POLLOUT ? socket.fd : ARES_SOCKET_BAD);
  }
  ares_process_fd(channel, ARES_SOCKET_BAD, ARES_SOCKET_BAD);
}

}  // namespace net
