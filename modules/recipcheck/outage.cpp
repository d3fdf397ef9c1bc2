/*
 * Keeps one record for the process: the first failure starts a clock, one caller gets the notice
 * after five minutes, and End clears both for the next outage.
 */
#include "modules/recipcheck/outage.h"

#include "platform/system/clock.h"

namespace recipcheck {

constexpr DWORD kPatienceMilliseconds = 300'000;

Outage& Outage::OfProcess() {
  static Outage outage;
  return outage;
}

void Outage::End() {
  const std::lock_guard hold(lock_);
  start_.reset();
  is_told_ = false;
}

bool Outage::WantsNotice() {
  const std::lock_guard hold(lock_);
  if (!start_) start_ = sys::TickCount();
  if (is_told_ || sys::TickCount() - *start_ < kPatienceMilliseconds) return false;
  is_told_ = true;
  return true;
}

}  // namespace recipcheck
