// How long the look-ups for one mail may go on: a slow directory must not run into the time limit of a scan.
#pragma once

#include "platform/com/error.h"
#include "platform/system/clock.h"

namespace userlocator {

// It runs from its construction.
class LookupTime {
 public:
  // Before each look-up, which then counts as a failed one.
  void RequireSomeLeft() const {
    if (sys::TickCount() - start_ >= kMilliseconds) throw _com_error(E_FAIL, u"The look-ups have taken too long");
  }

 private:
  static constexpr DWORD kMilliseconds = 30'000;
  const DWORD start_ = sys::TickCount();
};

}  // namespace userlocator
