// Threads that run the suite's work: single ones that can be waited for, a pool that grows as needed, and a timer
// queue.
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
  bool Take() override { return true; }

 private:
  struct State;
  std::shared_ptr<State> state_;
};

// Runs the work on a thread of the process's pool. The pool grows as needed: a job may wait for other jobs.
PLATFORM_API void QueueWork(std::function<void()> work);

// Calls back at a first moment and then periodically. A callback never overlaps itself.
class PLATFORM_API TimerQueue {
 public:
  TimerQueue();
  ~TimerQueue();  // removes all timers
  TimerQueue(const TimerQueue&) = delete;
  TimerQueue& operator=(const TimerQueue&) = delete;

  DWORD Add(std::function<void()> callback, DWORD first_milliseconds, DWORD period_milliseconds);
  void Remove(DWORD timer);  // waits for a running callback, unless it is called by that callback

 private:
  struct State;
  std::unique_ptr<State> state_;
};

}  // namespace sys
