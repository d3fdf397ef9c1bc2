/*
 * Finds the addresses of a host in two steps: getaddrinfo reads one that is written as a number,
 * and a c-ares channel looks up any other name. AddressesOf then lets Proceed wait on the
 * channel's sockets, again and again, until c-ares calls TakeAnswer and a status stands in the
 * shared Answer. The Waiter does the waiting, under one deadline for the whole look-up.
 */
#include "platform/net/host_addresses.h"

#include <ares.h>
#include <netdb.h>

#include "platform/net/dns_sockets.h"

namespace net {
namespace {

struct Answer {
  std::optional<int> status;
  std::vector<SocketAddress> addresses;
};

SocketAddress Copy(const sockaddr* address, socklen_t size) {
  SocketAddress copy = {{}, size};
  std::memcpy(&copy.bytes, address, size);
  return copy;
}

// Of a host that is named by its address. c-ares would ask a name server for it.
std::optional<SocketAddress> ReadAddress(const std::string& host, const std::string& port) {
  addrinfo hints = {};
  hints.ai_flags = AI_NUMERICHOST | AI_NUMERICSERV;
  hints.ai_socktype = SOCK_STREAM;
  addrinfo* found = nullptr;
  if (getaddrinfo(host.c_str(), port.c_str(), &hints, &found) != 0) return std::nullopt;
  const std::unique_ptr<addrinfo, void (*)(addrinfo*)> owner(found, freeaddrinfo);
  return Copy(found->ai_addr, found->ai_addrlen);
}

void TakeAnswer(void* argument, int status, int, ares_addrinfo* found) {
  Answer& answer = *static_cast<Answer*>(argument);
  answer.status = status;
  if (!found) return;
  for (const ares_addrinfo_node* node = found->nodes; node; node = node->ai_next) {
    answer.addresses.push_back(Copy(node->ai_addr, node->ai_addrlen));
  }
  // The callback owns the list, and the addresses have been copied out of it by now.
  ares_freeaddrinfo(found);
}

// Until a name server has answered, or the question is to be repeated.
void Proceed(ares_channel channel, Waiter& waiter, Waiter::Clock::time_point deadline) {
  timeval longest = {.tv_sec = 1, .tv_usec = 0}, room;
  // The shorter of one second and the time until c-ares wants to act, so a retry is not overslept.
  const timeval pause = *ares_timeout(channel, &longest, &room);
  std::vector<pollfd> sockets = SocketsOf(channel);
  waiter.Wait(&sockets, deadline,
              Waiter::Clock::now() + std::chrono::seconds(pause.tv_sec) + std::chrono::microseconds(pause.tv_usec));
  ServeSockets(channel, sockets);
}

}  // namespace

std::vector<SocketAddress> AddressesOf(const std::string& host, WORD port, Waiter& waiter) {
  const std::string service = std::to_string(port);
  if (const auto address = ReadAddress(host, service)) return {*address};
  Answer answer;
  ares_channel channel = nullptr;
  if (const int status = ares_init(&channel); status != ARES_SUCCESS) {
    throw ConnectionError(ConnectionError::kHostNotFound, ares_strerror(status));
  }
  // Declared after answer, so destroyed before it: ares_destroy ends a pending query by calling
  // TakeAnswer, which still writes there.
  const std::unique_ptr<ares_channeldata, void (*)(ares_channel)> owner(channel, ares_destroy);
  const ares_addrinfo_hints hints = {ARES_AI_NUMERICSERV, AF_UNSPEC, SOCK_STREAM, 0};
  ares_getaddrinfo(channel, host.c_str(), service.c_str(), &hints, TakeAnswer, &answer);
  // c-ares may have answered inside the call above, and then nothing is waited for.
  for (const auto deadline = waiter.Deadline(); !answer.status;) Proceed(channel, waiter, deadline);
  if (answer.addresses.empty()) throw ConnectionError(ConnectionError::kHostNotFound, ares_strerror(*answer.status));
  return answer.addresses;
}

}  // namespace net
