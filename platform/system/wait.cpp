/*
 * Builds events on eventfd counters and waits for several objects with poll. A readable descriptor
 * is only a hint: WaitForAny reports an object only when its Take succeeds, since another thread
 * may have been faster.
 */
#include "platform/system/wait.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <climits>
#include <system_error>
#include <vector>

namespace sys {
namespace {

int Valid(int descriptor) {
  if (descriptor < 0) throw std::system_error(errno, std::generic_category(), "event");
  return descriptor;
}

// An event holds a count, which reading takes back to 0.
bool TakeCount(int descriptor) {
  uint64_t count;
  // The descriptor doesn't block, so at a count of 0 the read fails and the signal counts as not
  // taken.
  return read(descriptor, &count, sizeof count) == sizeof count;
}

}  // namespace

Event::Event(bool manual_reset, bool signalled)
    : descriptor_(Valid(eventfd(signalled, EFD_CLOEXEC | EFD_NONBLOCK))), manual_reset_(manual_reset) {}

Event::~Event() {
  close(descriptor_);
}

void Event::Set() {
  // Stored before the descriptor is signalled, so that the load in Take sees it along with all
  // that was written before.
  was_set_ = true;
  eventfd_write(descriptor_, 1);
}

void Event::Reset() {
  TakeCount(descriptor_);
}

bool Event::Take() {
  was_set_.load();
  return manual_reset_ || TakeCount(descriptor_);
}

std::optional<size_t> WaitForAny(std::span<Waitable* const> objects, DWORD milliseconds) {
  using Clock = std::chrono::steady_clock;
  const Clock::time_point end = Clock::now() + std::chrono::milliseconds(milliseconds);
  std::vector<pollfd> entries;
  for (const Waitable* object : objects) entries.push_back({object->descriptor(), POLLIN, 0});

  for (DWORD left = milliseconds;;) {
    const int time_out = milliseconds == kInfinite ? -1 : int(std::min<DWORD>(left, INT_MAX));
    const bool any = poll(entries.data(), entries.size(), time_out) > 0;
    for (size_t i = 0; any && i < entries.size(); ++i) {
      if (entries[i].revents != 0 && objects[i]->Take()) return i;
    }
    if (milliseconds == kInfinite) continue;
    // Rounded up: with 0.4 ms left, poll waits 1 ms instead of spinning with a time-out of 0.
    const auto time = std::chrono::ceil<std::chrono::milliseconds>(end - Clock::now()).count();
    if (time <= 0) return std::nullopt;
    left = DWORD(time);
  }
}

}  // namespace sys
