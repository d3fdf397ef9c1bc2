// A server on the loopback address as if it were far away: its answers take their time. Any number of clients at once.
#pragma once

#include <atomic>
#include <chrono>
#include <climits>

#include "platform/system/threads.h"
#include "platform/testing/line_socket.h"

namespace testing_support {

class DistantServer {
 public:
  // It hangs up on those who come while the most clients are connected.
  DistantServer(WORD server, std::chrono::milliseconds round_trip, int most_clients = INT_MAX);
  ~DistantServer() { ends_.Set(); }

  WORD port() const { return port_; }
  int connections() const { return connections_; }  // so far
  int requests() const { return requests_; }        // so far; of a client that waits for each answer

 private:
  void Serve();
  void Forward(LineSocket& client);

  const WORD server_;
  const std::chrono::milliseconds round_trip_;
  LineSocket listener_;
  const WORD port_;
  const int most_clients_;
  std::atomic<int> clients_ = 0;  // now
  std::atomic<int> connections_ = 0;
  std::atomic<int> requests_ = 0;
  sys::Event ends_{true};
  sys::Thread thread_;
};

}  // namespace testing_support
