// How a client waits for the network, and why it gives up.
#pragma once

#include <poll.h>

#include <algorithm>
#include <chrono>
#include <optional>
#include <stdexcept>
#include <string>
#include <vector>

#include "platform/system/wait.h"

namespace net {

class ConnectionError : public std::runtime_error {
 public:
  enum Kind {
    kHostNotFound,
    kRefused,  // no address of the host takes the connection
    kTimedOut,
    kStopped,
    kClosed,  // by the server
    kTls,     // the handshake, or the check of the certificate
    kBroken,
  };

  ConnectionError(Kind kind, const std::string& reason) : std::runtime_error(reason), kind_(kind) {}
  Kind kind() const { return kind_; }

 private:
  Kind kind_;
};

struct Patience {
  std::chrono::milliseconds timeout = std::chrono::seconds(30);  // of each wait
  const sys::Event* stop = nullptr;                              // with manual reset; ends every wait
};

class Waiter {
 public:
  using Clock = std::chrono::steady_clock;

  explicit Waiter(const Patience& patience) : patience_(patience) {}
  void OutlastStop(std::chrono::milliseconds time) { time_after_stop_ = time; }
  void StartCountdown() {
    countdown_end_ = Deadline();
    longest_countdown_end_ = Clock::now() + kMostTimeouts * patience_.timeout;
  }
  void ProlongCountdown() { countdown_end_ = std::min(Deadline(), longest_countdown_end_); }

  Clock::time_point Deadline() const { return Clock::now() + patience_.timeout; }
  // Returns when one of the sockets is ready, or at `pause_end`; throws at the deadline and at the stop.
  void Wait(std::vector<pollfd>* sockets, Clock::time_point deadline,
            Clock::time_point pause_end = Clock::time_point::max());
  void Wait(int socket, short events);

 private:
  static constexpr int kMostTimeouts = 30;  // of a countdown that is prolonged

  const Patience patience_;
  std::optional<std::chrono::milliseconds> time_after_stop_;
  std::optional<Clock::time_point> last_moment_;  // once the stop is being outlasted
  std::optional<Clock::time_point> countdown_end_;
  Clock::time_point longest_countdown_end_;
};

}  // namespace net
