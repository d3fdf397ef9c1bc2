#include "outside/publisher/listener.h"

#include <netdb.h>
#include <unistd.h>

#include <charconv>
#include <memory>

#include "platform/system/error.h"

namespace publisher {
namespace {

using Addresses = std::unique_ptr<addrinfo, void (*)(addrinfo*)>;

Addresses Resolve(const std::string& address) {
  const size_t colon = address.rfind(':');
  std::string host = address.substr(0, colon);
  if (host.starts_with('[') && host.ends_with(']')) host = host.substr(1, host.size() - 2);
  const std::string port = colon == address.npos ? "" : address.substr(colon + 1);
  WORD number = 0;
  std::from_chars(port.data(), port.data() + port.size(), number);

  addrinfo wanted = {};
  wanted.ai_flags = AI_NUMERICSERV;
  wanted.ai_socktype = SOCK_STREAM;
  addrinfo* found = nullptr;
  if (number == 0 || getaddrinfo(host.c_str(), port.c_str(), &wanted, &found) != 0) found = nullptr;
  return {found, freeaddrinfo};
}

}  // namespace

int Listen(const std::string& address) {
  const Addresses found = Resolve(address);
  if (!found) {
    sys::SetLastError(kBadConfiguration);
    return -1;
  }
  const int listener = socket(found->ai_family, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
  const int on = 1;
  if (listener >= 0 && setsockopt(listener, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on) == 0 &&
      bind(listener, found->ai_addr, found->ai_addrlen) == 0 && listen(listener, SOMAXCONN) == 0) {
    return listener;
  }
  sys::FailWithErrno();
  close(listener);
  return -1;
}

}  // namespace publisher
