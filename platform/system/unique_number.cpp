#include "platform/system/unique_number.h"

#include "platform/system/clock.h"

namespace sys {
namespace {

// Milliseconds of the month. The time is read only once: added to each number, it could make two of them equal.
DWORD StartNumber() {
  const text::DateTime now = LocalTime();
  const DWORD seconds = now.second + now.minute * 60 + now.hour * 3600 + now.day * 86400;
  return now.millisecond + seconds * 1000;
}

}  // namespace

DWORD NextUniqueNumber() {
  static std::atomic<DWORD> number = StartNumber();
  return ++number;
}

}  // namespace sys
