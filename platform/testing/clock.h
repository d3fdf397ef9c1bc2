// A clock that stands still until somebody sleeps: then it goes forward at once, and nobody waits.
#pragma once

#include <atomic>
#include <forward_list>

#include "platform/system/clock.h"

namespace testing_support {

// In place of the system's clock as long as it exists.
class TestClock {
 public:
  explicit TestClock(text::FileTime start = 0) : time_(NewTime()) {
    time_.start = start;
    sys::SetClock(&time_);
  }
  ~TestClock() { sys::SetClock(nullptr); }
  TestClock(const TestClock&) = delete;
  TestClock& operator=(const TestClock&) = delete;

  void SetBack(text::FileTime time) { time_.start -= time; }  // as an administrator does
  text::FileTime Now() { return time_.Now(); }
  ULONGLONG Milliseconds() { return time_.Milliseconds(); }
  void Sleep(DWORD milliseconds) { time_.Sleep(milliseconds); }

 private:
  struct Time final : sys::Clock {
    text::FileTime Now() override { return start + passed * 10000; }
    ULONGLONG Milliseconds() override { return passed; }
    void Sleep(DWORD milliseconds) override { passed += milliseconds; }

    std::atomic<text::FileTime> start = 0;
    std::atomic<ULONGLONG> passed = 0;
  };

  // Never destroyed: a thread may just be reading it when the test ends.
  static Time& NewTime() {
    static auto& all = *new std::forward_list<Time>;
    return all.emplace_front();
  }

  Time& time_;
};

}  // namespace testing_support
