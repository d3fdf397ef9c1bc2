// Watches the counter that the console and the jobs change when settings changed, so that no message waits for the
// registry.
#pragma once

#include <atomic>
#include <optional>

#include "common/log/log.h"
#include "platform/system/registry.h"
#include "platform/system/threads.h"

class CPoll_CtxRefresh {
 public:
  CPoll_CtxRefresh() = default;
  ~CPoll_CtxRefresh();
  CPoll_CtxRefresh(const CPoll_CtxRefresh&) = delete;
  CPoll_CtxRefresh& operator=(const CPoll_CtxRefresh&) = delete;

  // Reads the counter, and then every ten seconds.
  HRESULT initPolling(const std::string& product_folder);
  void uninitPolling();  // waits for a reading that is under way

  DWORD refresh() const { return refresh_; }

 private:
  bool OpenLog(const std::string& product_folder, DWORD level);
  std::optional<DWORD> ReadCounter();
  void Poll();
  template <class... T>
  void Trace(const char* format, const T&... values) {
    LogWriteA(log_, kLogInfo, 1, nullptr, 0, format, values...);
  }
  template <class... T>
  void Error(const char* format, const T&... values) {
    LogWriteA(log_, kLogError, 1, nullptr, 0, format, values...);
  }

  LogContext* log_ = nullptr;
  sys::RegKey settings_;
  pid_t starting_thread_ = 0;
  std::atomic<DWORD> refresh_ = 0;
  std::unique_ptr<sys::TimerQueue> timers_;
};
