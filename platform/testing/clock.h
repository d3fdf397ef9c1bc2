// A clock that stands still until somebody sleeps: then it goes forward at once, and nobody waits.
#pragma once

#include <atomic>

#include "platform/system/clock.h"

namespace testing_support {

// In place of the system's clock as long as it exists. What uses it has to end first.
class TestClock final : public sys::Clock {
 public:
  explicit TestClock(text::FileTime start = 0) : start_(start) { sys::SetClock(this); }
  ~TestClock() override { sys::SetClock(nullptr); }
  TestClock(const TestClock&) = delete;
  TestClock& operator=(const TestClock&) = delete;

  void SetBack(text::FileTime time) { start_ -= time; }  // as an administrator does

  text::FileTime Now() override { return start_ + passed_ * 10000; }
  ULONGLONG Milliseconds() override { return passed_; }
  void Sleep(DWORD milliseconds) override { passed_ += milliseconds; }

 private:
  std::atomic<text::FileTime> start_;
  std::atomic<ULONGLONG> passed_ = 0;
};

}  // namespace testing_support
