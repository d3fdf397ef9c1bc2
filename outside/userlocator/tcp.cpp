/*
 * Finds a host's addresses and connects to the first that accepts, all before one common deadline.
 * ConnectWithin sets the deadline, Resolve waits for the name search on another thread, and
 * Connect tries one address with a share of the time left.
 */
#include "outside/userlocator/tcp.h"

#include <netdb.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <unistd.h>

#include <future>
#include <system_error>

#include "platform/system/threads.h"

namespace userlocator {
namespace {

using Clock = std::chrono::steady_clock;

struct Addresses {
  int error = 0;
  std::shared_ptr<addrinfo> first;
};

// The system's resolver cannot be interrupted, so another thread waits for it.
std::shared_ptr<addrinfo> Resolve(const std::string& host, const std::string& port, Clock::time_point end) {
  // The work shares the promise and has its own copies of the texts, because it may still be
  // running when this function has given up and returned.
  const auto promise = std::make_shared<std::promise<Addresses>>();
  std::future<Addresses> answer = promise->get_future();
  const bool is_asked = sys::QueueWork([promise, host, port] {
    addrinfo hints = {};
    hints.ai_socktype = SOCK_STREAM;
    addrinfo* found = nullptr;
    const int error = getaddrinfo(host.c_str(), port.c_str(), &hints, &found);
    // The list is freed with its last owner, even when the answer comes too late for anybody to
    // take it.
    promise->set_value({error, error ? nullptr : std::shared_ptr<addrinfo>(found, freeaddrinfo)});
  });
  if (!is_asked) throw std::runtime_error("No thread is left to find its address");
  if (answer.wait_until(end) != std::future_status::ready) throw std::runtime_error("Timed out finding its address");
  const Addresses addresses = answer.get();
  if (addresses.error) throw std::runtime_error(gai_strerror(addresses.error));
  return addresses.first;
}

// The error number, or 0.
int Connect(int socket, const addrinfo& address, Clock::time_point end) {
  if (connect(socket, address.ai_addr, address.ai_addrlen) == 0) return 0;
  if (errno != EINPROGRESS) return errno;
  // After a signal or an expired wait revents is still 0, so the time left is worked out again.
  for (pollfd wanted = {socket, POLLOUT, 0}; !wanted.revents;) {
    // Rounded up: with 0.3 ms left it still waits 1 ms, where 0 would end the attempt early.
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - Clock::now()).count();
    if (left <= 0) return ETIMEDOUT;
    if (poll(&wanted, 1, int(left)) < 0 && errno != EINTR) return errno;
  }
  // The socket also becomes ready when the attempt has failed; only SO_ERROR tells the two apart.
  int error = 0;
  socklen_t size = sizeof error;
  return getsockopt(socket, SOL_SOCKET, SO_ERROR, &error, &size) == 0 ? error : errno;
}

}  // namespace

int ConnectWithin(std::chrono::milliseconds limit, const std::string& host, const std::string& port) {
  const Clock::time_point end = Clock::now() + limit;
  const std::shared_ptr<addrinfo> addresses = Resolve(host, port, end);
  int error = 0;
  // With three silent addresses and 4 seconds left, they get 2, 1 and 1 seconds.
  for (const addrinfo* address = addresses.get(); address; address = address->ai_next) {
    const int descriptor = socket(address->ai_family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
    // A silent address leaves time for the next one.
    const Clock::time_point its_end = address->ai_next ? end - (end - Clock::now()) / 2 : end;
    error = descriptor < 0 ? errno : Connect(descriptor, *address, its_end);
    if (error == 0) {
      const int on = 1;
      setsockopt(descriptor, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
      setsockopt(descriptor, SOL_SOCKET, SO_KEEPALIVE, &on, sizeof on);
      return descriptor;
    }
    if (descriptor >= 0) close(descriptor);
  }
  // Tells the error of the address tried last.
  throw std::system_error(error, std::generic_category());
}

}  // namespace userlocator
