/*
 * The waiting ones are sorted by rank, and only the first may take a place. Each sleeps on a
 * condition variable of its own, so whoever leaves the map, with a place or without, and whoever
 * gives one back must wake the one that is now first.
 */
#include "platform/smtp/service/places.h"

namespace smtp {

bool Places::Take(const std::string& party, std::chrono::milliseconds patience) {
  std::condition_variable is_called;
  std::unique_lock hold(lock_);
  Rank rank = {0, ++last_};
  if (!party.empty()) {
    // A stream of newcomers keeps nobody out.
    rank.first = std::max(last_wanted_.Of(party), last_ - kMemory);
    last_wanted_.Set(party, last_);
  }
  waiting_.emplace(rank, &is_called);
  const bool has_place = is_called.wait_for(hold, patience, [&] { return IsNext(rank); });
  waiting_.erase(rank);
  free_ -= has_place;
  CallNext();
  return has_place;
}

bool Places::IsNext(const Rank& rank) const {
  const bool is_newcomer = rank.first <= last_ - kMemory;
  // Of ten places five are reserved: a party that wanted one lately needs six free, a newcomer
  // one.
  return rank == waiting_.begin()->first && free_ > (is_newcomer ? 0 : reserved_);
}

void Places::CallNext() {
  if (!waiting_.empty()) waiting_.begin()->second->notify_one();
}

void Places::GiveBack() {
  const std::lock_guard hold(lock_);
  ++free_;
  CallNext();
}

void Places::Forgive(const std::string& party) {
  const std::lock_guard hold(lock_);
  last_wanted_.Set(party, 0);
}

}  // namespace smtp
