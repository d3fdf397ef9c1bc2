// The lines of the library's log. They go nowhere unless there is a LibraryLog.
#pragma once

#include "jobs/jobslib/banner_log.h"

namespace jobs {

const BannerLog* OpenLog();

template <class... T>
void LogInfo(const char* format, const T&... values) {
  if (OpenLog()) OpenLog()->Info(format, values...);
}
template <class... T>
void LogWarning(const char* format, const T&... values) {
  if (OpenLog()) OpenLog()->Warning(format, values...);
}
// Always false, for steps that end with it.
template <class... T>
bool LogError(const char* format, const T&... values) {
  if (OpenLog()) OpenLog()->Error(format, values...);
  return false;
}

// Logs its text with " >>" now, and with " <<" when it goes.
class Trace {
 public:
  template <class... T>
  explicit Trace(const char* format, const T&... values) : text_(text::Format(format, values...)) {
    LogInfo("%s >>", text_);
  }
  ~Trace() { LogInfo("%s <<", text_); }
  Trace(const Trace&) = delete;
  Trace& operator=(const Trace&) = delete;

 private:
  const std::string text_;
};

}  // namespace jobs
