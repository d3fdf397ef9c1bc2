#include "platform/system/clock.h"

#include <ctime>
#include <thread>

#include "platform/system/uptime.h"

namespace sys {
namespace {

std::atomic<Clock*> test_clock = nullptr;

}  // namespace

void SetClock(Clock* clock) {
  test_clock = clock;
}

bool HasTestClock() {
  return test_clock != nullptr;
}

text::FileTime Now() {
  if (Clock* clock = test_clock) return clock->Now();
  timespec now;
  clock_gettime(CLOCK_REALTIME, &now);
  return FileTimeOf(now.tv_sec, now.tv_nsec);
}

text::DateTime LocalTime() {
  return text::ToLocal(Now());
}

ULONGLONG Uptime() {
  if (Clock* clock = test_clock) return clock->Milliseconds();
  timespec now;
  clock_gettime(CLOCK_MONOTONIC, &now);
  return now.tv_sec * 1000ull + now.tv_nsec / 1000000;
}

DWORD TickCount() {
  return DWORD(Uptime());
}

void Sleep(DWORD milliseconds) {
  if (Clock* clock = test_clock) return clock->Sleep(milliseconds);
  std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
}

}  // namespace sys
