// What lasts from one download of a caller to his next: the log, the stop event, and the locks of his targets.
#pragma once

#include <map>

#include "common/simplelog/simplelog.h"
#include "platform/system/error.h"
#include "platform/system/file.h"
#include "platform/system/wait.h"
#include "update/updfetch/updfetch.h"

namespace updfetch {

// Thrown to end a download, by whoever has logged the reason.
struct Failure {
  DownloadStatus status;
  HRESULT result = S_OK;
};

}  // namespace updfetch

class DownloadStateContext {
 public:
  DownloadStateContext();
  ~DownloadStateContext();

  template <class... T>
  void Error(const char16_t* format, const T&... values) const {
    basicAddLogEntryW(log_, 0, format, values...);
  }
  template <class... T>
  void Info(const char16_t* format, const T&... values) const {
    basicAddLogEntryW(log_, 2, format, values...);
  }

  void LockTarget(const std::string& path);
  sys::Event& stop() { return stop_; }
  [[noreturn]] void EndAsStopped() const;

 private:
  sys::Event stop_{false};
  LogContext* log_ = nullptr;
  // Files, since a named mutex belongs to a thread, and would let that one in again.
  std::map<std::string, sys::File> target_locks_;
};
