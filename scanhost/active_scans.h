// The scans of this process. From the moment it is told to stop none begins, and those that run are waited for.
#pragma once

#include <atomic>
#include <functional>

#include "platform/text/types.h"

// Counted from its making to its end.
class ActiveScan {
 public:
  ActiveScan() { ++count_; }
  ~ActiveScan() {
    has_one_ended_ = true;
    --count_;
  }
  ActiveScan(const ActiveScan&) = delete;
  ActiveScan& operator=(const ActiveScan&) = delete;

  // A scan asks after it was counted: whoever stops the process knows of it, or it knows of the stop.
  static bool MayRun() { return !stop_requested_; }

  static bool HasOneEnded() { return has_one_ended_.exchange(false); }  // since the last call

  static void RequestStop() { stop_requested_ = true; }
  // Gives the scans thirty seconds, and calls back in each; false when some still run then.
  static bool WaitForAll(const std::function<void()>& report);

 private:
  static inline std::atomic<bool> stop_requested_ = false;
  static inline std::atomic<bool> has_one_ended_ = false;
  static inline std::atomic<LONG> count_ = 0;
};
