// An engine's poller of the refresh counter, with the log that it has to itself.
#pragma once

#include "common/context/refresh_poller.h"
#include "common/log/log.h"

class SettingsWatch {
 public:
  SettingsWatch();
  ~SettingsWatch();

  HRESULT initPolling(const std::string& product_folder);
  void uninitPolling() { poller_.uninitPolling(); }

  DWORD refresh() const { return poller_.refresh(); }
  DWORD RefreshOfThisMoment() { return poller_.RefreshOfThisMoment(); }
  bool reads_at_once() const { return poller_.reads_at_once(); }

 private:
  bool OpenLog(const std::string& product_folder, DWORD level);
  template <class... T>
  void Trace(const char* format, const T&... values) {
    LogWriteA(log_, kLogInfo, 1, nullptr, 0, format, values...);
  }

  LogContext* log_ = nullptr;
  context::CPoll_CtxRefresh poller_;
};
