// Watches the counter that is raised when settings have changed, so that no message waits for the registry.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <string>

#include "platform/system/registry.h"
#include "platform/system/threads.h"

namespace context {

class CPoll_CtxRefresh {
 public:
  explicit CPoll_CtxRefresh(std::function<void(const std::u16string& line)> log_error)
      : log_error_(std::move(log_error)) {}

  // Reads the counter for the first time. False when there is none; that is logged.
  bool initPolling(const std::u16string& product_key);
  // Reads it again after each period, on a thread of its own, and then calls `polled` with the value it had before.
  void Start(std::function<void(DWORD before)> polled);
  void uninitPolling() { timers_.reset(); }  // waits for a call that is under way

  // As it was last read. With a period of 0 it is read now.
  DWORD refresh() const;
  // As it is now, for whoever waits to see what his change does.
  DWORD RefreshOfThisMoment();
  bool reads_at_once() const { return reads_at_once_; }

 private:
  const std::function<void(const std::u16string&)> log_error_;
  sys::RegKey settings_;
  bool reads_at_once_ = false;
  std::atomic<DWORD> refresh_ = 0;
  std::unique_ptr<sys::TimerQueue> timers_;  // ends first
};

}  // namespace context
