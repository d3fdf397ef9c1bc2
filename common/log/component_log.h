// The log of a component that needs no more than its own CSV file in the log folder: up to 5 MB, written by any number
// of processes. Errors are always written, warnings and information when the "debug" setting is on.
#pragma once

#include "common/log/log.h"
#include "platform/system/error.h"

namespace logging {

class ComponentLog {
 public:
  // The name is that of the file and of the source in it.
  explicit ComponentLog(const char* name) : ComponentLog(name, name, 5242880) {}
  ComponentLog(const char* name, const char* source, DWORD most_bytes) {
    LogInitA(&context_, "%source;%csvlogname;%locking;%csvlimit", source, name, 2, most_bytes);
  }
  ~ComponentLog() {
    if (context_) LogClose(context_);
  }
  ComponentLog(const ComponentLog&) = delete;
  ComponentLog& operator=(const ComponentLog&) = delete;

  // In place of what the "debug" setting says: 2 is for errors and warnings.
  void SetLevel(DWORD level) const {
    if (context_) LogSetLevel(context_, level);
  }

  template <class... T>
  void Error(const char* format, const T&... values) const {
    Write(kLogError, 1, format, values...);
  }
  template <class... T>
  void Warning(const char* format, const T&... values) const {
    Write(kLogWarning, 2, format, values...);
  }
  // A warning that is always written.
  template <class... T>
  void Alert(const char* format, const T&... values) const {
    Write(kLogWarning, 1, format, values...);
  }
  template <class... T>
  void Info(const char* format, const T&... values) const {
    Write(kLogInfo, 3, format, values...);
  }

  // The end of a method.
  void Result(const char* format, HRESULT result) const {
    FAILED(result) ? Error(format, result) : Info(format, result);
  }

 private:
  template <class... T>
  void Write(DWORD type, DWORD level, const char* format, const T&... values) const {
    if (context_) LogWriteA(context_, type, level, nullptr, 0, format, values...);
  }

  LogContext* context_ = nullptr;
};

}  // namespace logging
