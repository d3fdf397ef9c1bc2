#include "platform/net/host_addresses.h"

#include <ares.h>

#include "platform/net/dns_sockets.h"

namespace net {
namespace {

struct Answer {
  std::optional<int> status;
  std::vector<SocketAddress> addresses;
};

void TakeAnswer(void* argument, int status, int, ares_addrinfo* found) {
  Answer& answer = *static_cast<Answer*>(argument);
  answer.status = status;
  if (!found) return;
  for (const ares_addrinfo_node* node = found->nodes; node; node = node->ai_next) {
    SocketAddress& address = answer.addresses.emplace_back();
    address.size = node->ai_addrlen;
    std::memcpy(&address.bytes, node->ai_addr, address.size);
  }
  ares_freeaddrinfo(found);
}

// Until a name server has answered, or the question is to be repeated.
void Proceed(ares_channel channel, Waiter& waiter, Waiter::Clock::time_point deadline) {
  timeval longest = {.tv_sec = 1, .tv_usec = 0}, room;
  const timeval pause = *ares_timeout(channel, &longest, &room);
  std::vector<pollfd> sockets = SocketsOf(channel);
  waiter.Wait(&sockets, deadline,
              Waiter::Clock::now() + std::chrono::seconds(pause.tv_sec) + std::chrono::microseconds(pause.tv_usec));
  ServeSockets(channel, sockets);
}

}  // namespace

std::vector<SocketAddress> AddressesOf(const std::string& host, WORD port, Waiter& waiter) {
  Answer answer;
  ares_channel channel = nullptr;
  if (const int status = ares_init(&channel); status != ARES_SUCCESS) {
    throw ConnectionError(ConnectionError::kHostNotFound, ares_strerror(status));
  }
  const std::unique_ptr<ares_channeldata, void (*)(ares_channel)> owner(channel, ares_destroy);
  const ares_addrinfo_hints hints = {ARES_AI_NUMERICSERV, AF_UNSPEC, SOCK_STREAM, 0};
  ares_getaddrinfo(channel, host.c_str(), std::to_string(port).c_str(), &hints, TakeAnswer, &answer);
  for (const auto deadline = waiter.Deadline(); !answer.status;) Proceed(channel, waiter, deadline);
  if (answer.addresses.empty()) throw ConnectionError(ConnectionError::kHostNotFound, ares_strerror(*answer.status));
  return answer.addresses;
}

}  // namespace net
