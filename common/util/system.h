// The platform's version, waiting, and what is left of operations on windows: a mail server has none.
#pragma once

#include "common/util/text_arg.h"
#include "platform/system/clock.h"
#include "platform/system/machine.h"

namespace util {

// The platform counts as Windows NT, whose version numbers the suite's components know.
int HlpIsWindowsNT(DWORD* major = nullptr, DWORD* minor = nullptr, DWORD* build = nullptr);
int HlpGetOsKind(const sys::PlatformVersion& version = {});

// Reports a condition that does not hold to standard error; the program goes on.
void HlpAssertBox(bool condition, const TextArg& condition_text, const TextArg& source, DWORD line, const TextArg& date,
                  const TextArg& time);

// The first window whose title and class begin with the texts. There is never one, so nobody has to wait for it.
constexpr void* HlpFindWindow(const TextArg&, const TextArg&) {
  return nullptr;
}
constexpr void* HlpWaitForWindow(const TextArg&, const TextArg&) {
  return nullptr;
}

inline void HlpPumpMessages(DWORD milliseconds) {
  sys::Sleep(milliseconds);
}
inline void HlpPreciseSleep(DWORD milliseconds) {
  sys::Sleep(milliseconds);
}

}  // namespace util
