/*
 * Polls the sockets together with the stop event and turns a missed deadline or a stop into a
 * ConnectionError. If the stop is to be outlasted, its first sight only sets a last moment, which
 * then limits all later waits.
 */
#include "platform/net/waiting.h"

#include <climits>

namespace net {

void Waiter::Wait(std::vector<pollfd>* sockets, Clock::time_point deadline, Clock::time_point pause_end) {
  const auto is_ready = [](const pollfd& socket) { return socket.revents != 0; };
  while (true) {
    const Clock::time_point end = std::min({deadline, pause_end, last_moment_.value_or(deadline)});
    // Rounded up, or the last fraction of a millisecond would be spent in polls that return at
    // once.
    const LONGLONG time = std::chrono::ceil<std::chrono::milliseconds>(end - Clock::now()).count();
    // Once seen, the event stays set and would end every poll, so -1 makes poll skip it.
    sockets->push_back({patience_.stop && !last_moment_ ? patience_.stop->descriptor() : -1, POLLIN, 0});
    poll(sockets->data(), sockets->size(), int(std::clamp<LONGLONG>(time, 0, INT_MAX)));
    const bool sees_stop = is_ready(sockets->back());
    sockets->pop_back();

    const Clock::time_point now = Clock::now();
    if (sees_stop && time_after_stop_) last_moment_ = now + *time_after_stop_;
    if (last_moment_ ? now >= *last_moment_ : sees_stop) throw ConnectionError(ConnectionError::kStopped, "stopped");
    if (std::ranges::any_of(*sockets, is_ready)) return;
    if (now >= deadline) throw ConnectionError(ConnectionError::kTimedOut, "no answer in time");
    if (now >= pause_end) return;
  }
}

void Waiter::Wait(int socket, short events) {
  std::vector<pollfd> sockets = {{socket, events, 0}};
  Wait(&sockets, countdown_end_.value_or(Deadline()));
  // Checked even when the socket is ready, since an answer that trickles in would never miss a
  // deadline.
  if (countdown_end_ && Clock::now() >= *countdown_end_) {
    throw ConnectionError(ConnectionError::kTimedOut, "an answer has not ended in time");
  }
}

}  // namespace net
