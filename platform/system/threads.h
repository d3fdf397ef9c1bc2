// Threads that run the suite's work: single ones that can be waited for, a pool that grows as needed, and a timer
// queue. When the system gives no more threads, the pool says so, and the others throw std::system_error.
#pragma once

#include <functional>
#include <memory>

#include "platform/system/wait.h"
#include "platform/text/types.h"

namespace sys {

// A thread whose end can be waited for beside other things. It is joined when the object goes.
class PLATFORM_API Thread final : public Waitable {
 public:
  explicit Thread(std::function<void()> run, bool lowest_priority = false);
  ~Thread() override;
  void Join();
  int descriptor() const override;
  bool Take() override;

 private:
  struct State;
  std::unique_ptr<State> state_;
};

// As a thread of lowest priority has it, for the calling one and those that it will start.
PLATFORM_API void TakeLowPriority();

// Runs the work on a thread of the process's pool. The pool grows as needed: a job may wait for other jobs. False when
// the system gives no more threads: nothing will be done then, unless the caller does it or tries later.
[[nodiscard]] PLATFORM_API bool QueueWork(std::function<void()> work);

// Waits until all queued work is done and its threads have ended. It happens by itself when the process exits, before
// the loaded libraries' objects are destroyed.
PLATFORM_API void FinishWork();

// Calls back at a first moment and then periodically, on a thread of the queue's own: one callback at a time. Moments
// that pass during a callback are made up for by one call. Time is that of sys::SetClock: a test that puts its clock in
// place before it makes the queue lets a callback run by putting the clock forward.
class PLATFORM_API TimerQueue {
 public:
  TimerQueue();
  ~TimerQueue();  // removes all timers; not for callbacks
  TimerQueue(const TimerQueue&) = delete;
  TimerQueue& operator=(const TimerQueue&) = delete;

  DWORD Add(std::function<void()> callback, DWORD first_milliseconds, DWORD period_milliseconds);
  void Remove(DWORD timer);  // waits for a running callback, unless it is called by that callback

 private:
  struct State;
  std::unique_ptr<State> state_;
};

}  // namespace sys
