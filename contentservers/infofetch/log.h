// The library's log.
#pragma once

#include "common/log/log.h"
#include "platform/system/error.h"

namespace infofetch {

class Log {
 public:
  Log() { LogInitA(&context_, "%source;%csvlogname;%locking;%csvlimit", "infofetch", "infofetch", 2, 5242880); }
  ~Log() {
    if (context_) LogClose(context_);
  }
  Log(const Log&) = delete;
  Log& operator=(const Log&) = delete;

  template <class... T>
  void Error(const char* format, const T&... values) const {
    Write(kLogError, 1, format, values...);
  }
  template <class... T>
  void Warning(const char* format, const T&... values) const {
    Write(kLogWarning, 2, format, values...);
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

}  // namespace infofetch
