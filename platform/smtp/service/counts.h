// A number for each name: of what there is now, or, with a period, of what was lately. Strangers can make up any number
// of names, so those of a period are limited.
#pragma once

#include <algorithm>
#include <map>
#include <mutex>
#include <string>
#include <utility>

#include "platform/system/uptime.h"

namespace smtp {

class Counts {
 public:
  // What was counted is known for so many milliseconds at the longest, and for half of them at the least, unless there
  // are too many names.
  explicit Counts(ULONGLONG period = kForGood) : period_(period) {}

  LONGLONG Of(const std::string& name) {
    const std::lock_guard hold(lock_);
    return Sum(name);
  }
  // What goes is what came first. Nobody has less than nothing, for its coming may be forgotten.
  void Add(const std::string& name, LONGLONG change) {
    const std::lock_guard hold(lock_);
    ForgetOld();
    if (change > 0) recent_[name] += change;
    for (Map* const counts : {&earlier_, &recent_}) {
      const auto known = counts->find(name);
      if (change >= 0 || known == counts->end()) continue;
      const LONGLONG gone = std::min(known->second, -change);
      change += gone;
      if ((known->second -= gone) == 0) counts->erase(known);
    }
  }
  void Set(const std::string& name, LONGLONG count) { Add(name, count - Of(name)); }

  // Whether the name is among the first ones of the period. No others join them.
  bool IsAmongFirst(size_t most, const std::string& name) {
    const std::lock_guard hold(lock_);
    if (Sum(name) > 0) return true;
    return earlier_.size() + recent_.size() < most && recent_.emplace(name, 1).second;
  }

 private:
  using Map = std::map<std::string, LONGLONG>;
  static constexpr ULONGLONG kForGood = ~0ull;
  static constexpr size_t kMost = 100'000;

  void ForgetOld() {
    const ULONGLONG age = sys::Uptime() - start_;
    if (period_ == kForGood || (age < period_ / 2 && recent_.size() < kMost)) return;
    earlier_ = std::exchange(recent_, {});
    if (age >= period_) earlier_.clear();
    start_ = sys::Uptime();
  }
  LONGLONG Sum(const std::string& name) {
    ForgetOld();
    const auto count_in = [&](const Map& counts) {
      const auto known = counts.find(name);
      return known == counts.end() ? 0 : known->second;
    };
    return count_in(earlier_) + count_in(recent_);
  }

  const ULONGLONG period_;
  std::mutex lock_;  // guards all below, where no count is less than 1
  Map recent_;       // counted since the start
  Map earlier_;      // and in the half period before
  ULONGLONG start_ = sys::Uptime();
};

}  // namespace smtp
