// Who guesses the robot's password has a few tries, in whatever name he writes, and then a pause.
#pragma once

#include <deque>

#include "platform/system/clock.h"

namespace dirrobot {

class Guesses {
 public:
  static constexpr size_t kMost = 5;

  // Whether no password is looked at for now.
  bool IsPause() {
    const text::FileTime now = sys::Now();
    if (wrong_.size() == kMost && now - wrong_.back() < kHour) return true;
    while (!wrong_.empty() && now - wrong_.front() >= kHour) wrong_.pop_front();
    return false;
  }
  // True when the pause begins.
  bool AddWrong() {
    wrong_.push_back(sys::Now());
    return wrong_.size() == kMost;
  }

 private:
  static constexpr text::FileTime kHour = 3600LL * 10'000'000;

  std::deque<text::FileTime> wrong_;  // when those of the last hour came
};

}  // namespace dirrobot
