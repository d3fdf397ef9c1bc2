/*
 * Keeps, for the whole process and under one mutex, the length and end of the last vain wait for
 * each file. Note writes an entry, Forget removes it, and IsKnown compares it with a reader's
 * patience and the clock.
 */
#include "platform/ado/file/vain_waits.h"

#include <atomic>
#include <map>
#include <mutex>
#include <string>

namespace ado::vain_waits {
namespace {

using Clock = std::chrono::steady_clock;

struct Wait {
  Duration length;
  Clock::time_point end;
};

struct State {
  std::mutex lock;
  std::map<std::string, Wait, std::less<>> by_file;
  std::atomic<bool> is_empty = true;  // spares every ordinary read the lock
};

// Never destroyed: databases are still read while the process ends.
State& TheState() {
  static State& state = *new State;
  return state;
}

}  // namespace

void Note(std::string_view file, Duration waited) {
  State& state = TheState();
  const std::lock_guard hold(state.lock);
  state.by_file[std::string(file)] = {waited, Clock::now()};
  state.is_empty = false;
}

void Forget(std::string_view file) {
  State& state = TheState();
  if (state.is_empty) return;
  const std::lock_guard hold(state.lock);
  if (const auto known = state.by_file.find(file); known != state.by_file.end()) state.by_file.erase(known);
  // Set under the lock, so that it agrees with the map whenever the lock is free.
  state.is_empty = state.by_file.empty();
}

bool IsKnown(std::string_view file, Duration patience) {
  State& state = TheState();
  const std::lock_guard hold(state.lock);
  const auto known = state.by_file.find(file);
  if (known == state.by_file.end()) return false;
  const Wait& wait = known->second;
  // After a vain wait of 200 ms, a patience of 200 ms counts as tried for the next 200 ms; one of
  // 300 ms does not.
  return patience <= wait.length && Clock::now() - wait.end < wait.length;
}

}  // namespace ado::vain_waits
