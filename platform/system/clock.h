// Time as the suite reads it. A test can put a clock of its own in place of the system's, so no test waits.
#pragma once

#include "platform/text/date.h"
#include "platform/text/types.h"

namespace sys {

class Clock {
 public:
  virtual ~Clock() = default;
  virtual text::FileTime Now() = 0;      // UTC
  virtual ULONGLONG Milliseconds() = 0;  // since some moment, never back
  virtual void Sleep(DWORD milliseconds) = 0;
};

// Null puts the system's clock back. The clock must outlive its use.
PLATFORM_API void SetClock(Clock* clock);
PLATFORM_API bool HasTestClock();

// A moment as the kernel gives it: seconds since 1970 and a fraction.
constexpr text::FileTime FileTimeOf(LONGLONG seconds, DWORD nanoseconds) {
  return text::FileTime((seconds + 11644473600) * 10000000) + nanoseconds / 100;
}

PLATFORM_API text::FileTime Now();
PLATFORM_API text::DateTime LocalTime();
PLATFORM_API DWORD TickCount();  // milliseconds, wraps
PLATFORM_API void Sleep(DWORD milliseconds);

}  // namespace sys
