// Work on the process's pool that its owner can wait for, and that therefore may use what the owner has.
#pragma once

#include <condition_variable>
#include <functional>
#include <mutex>

#include "platform/system/threads.h"

namespace sys {

class WorkGroup {
 public:
  WorkGroup() = default;
  ~WorkGroup() { Wait(); }
  WorkGroup(const WorkGroup&) = delete;
  WorkGroup& operator=(const WorkGroup&) = delete;

  // False when the system gives no more threads. The work must not throw.
  bool Queue(std::function<void()> work) {
    const std::lock_guard hold(lock_);
    const bool is_queued = QueueWork([this, work = std::move(work)]() mutable {
      std::exchange(work, nullptr)();
      const std::lock_guard hold_at_end(lock_);
      if (--running_ == 0) ended_.notify_all();
    });
    running_ += is_queued;
    return is_queued;
  }

  void Wait() {
    std::unique_lock hold(lock_);
    ended_.wait(hold, [&] { return running_ == 0; });
  }

 private:
  std::mutex lock_;  // for the count
  std::condition_variable ended_;
  size_t running_ = 0;
};

}  // namespace sys
