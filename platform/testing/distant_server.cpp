/*
 * Relays bytes between clients and a server on the loopback address, and holds back each answer
 * for the round trip. Serve accepts connections on one thread and gives each client its own, where
 * Forward passes requests on at once and queues the answers. The event ends_ wakes them all.
 */
#include "platform/testing/distant_server.h"

#include <poll.h>

#include <deque>
#include <list>
#include <thread>

#include "platform/testing/loopback.h"

namespace testing_support {
namespace {

using Clock = std::chrono::steady_clock;

struct Answer {
  Clock::time_point due;
  std::string bytes;
};

// Empty when the other side has gone.
std::string Receive(LineSocket& socket) {
  char piece[64 * 1024];
  const ssize_t count = recv(socket.descriptor(), piece, sizeof piece, 0);
  return std::string(piece, std::max<ssize_t>(count, 0));
}

}  // namespace

DistantServer::DistantServer(WORD server, std::chrono::milliseconds round_trip, int most_clients)
    : server_(server),
      round_trip_(round_trip),
      listener_(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)),
      port_(ListenOnLoopback(listener_.descriptor())),
      most_clients_(most_clients),
      thread_([this] { Serve(); }) {}

void DistantServer::Serve() {
  // Leaving Serve joins these threads, so the destructor's event must end each Forward too.
  std::list<std::jthread> clients;
  while (sys::WaitForAny({&ends_, &listener_}) != 0) {
    const int client = accept4(listener_.descriptor(), nullptr, nullptr, SOCK_CLOEXEC);
    ++connections_;
    clients.emplace_back([this, client] {
      LineSocket socket(client);
      // Counting before comparing keeps two clients from both taking the last place. With a limit
      // of 1, a second client counts as 2 and is closed unserved.
      if (++clients_ <= most_clients_) Forward(socket);
      --clients_;
    });
  }
}

void DistantServer::Forward(LineSocket& client) {
  LineSocket server(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
  if (!ConnectToLoopback(server.descriptor(), server_)) return;
  std::deque<Answer> answers;
  while (true) {
    const auto wait = answers.empty() ? std::chrono::hours(1) : answers.front().due - Clock::now();
    // Rounded up, because 0.4 ms cut to 0 would make the loop spin until the answer is due.
    const auto milliseconds = std::chrono::ceil<std::chrono::milliseconds>(wait).count();
    pollfd sockets[] = {
        {ends_.descriptor(), POLLIN, 0}, {client.descriptor(), POLLIN, 0}, {server.descriptor(), POLLIN, 0}};
    // A negative time would let poll wait forever, so an overdue answer gives 0.
    poll(sockets, std::size(sockets), int(std::max<LONGLONG>(milliseconds, 0)));
    if (sockets[0].revents) return;
    if (sockets[1].revents) {
      const std::string request = Receive(client);
      if (request.empty() || !server.Write(request)) return;
      ++requests_;
    }
    if (sockets[2].revents) {
      std::string bytes = Receive(server);
      if (bytes.empty()) return;
      // The delay is the same for all, so the queue is already in order of time.
      answers.push_back({Clock::now() + round_trip_, std::move(bytes)});
    }
    for (; !answers.empty() && answers.front().due <= Clock::now(); answers.pop_front()) {
      if (!client.Write(answers.front().bytes)) return;
    }
  }
}

}  // namespace testing_support
