// The log of a module. Several of its contexts may write to the same file at once; lines stay whole.
#pragma once

#include <string>

#include "common/log/log.h"

namespace framework {

class CModuleLogger {
 public:
  // Opens the file, which is named after the module, also when nothing is to be logged. Without a folder there is no
  // file, and lines are dropped.
  CModuleLogger(const std::string& folder, const std::string& name, bool is_enabled);
  ~CModuleLogger();
  CModuleLogger(const CModuleLogger&) = delete;
  CModuleLogger& operator=(const CModuleLogger&) = delete;

  // For lines whose values take time to make.
  bool is_enabled() const { return is_enabled_ && log_; }

  template <class... T>
  void WriteErrorF(const char16_t* format, const T&... values) const {
    Write(kLogError, 1, format, values...);
  }
  template <class... T>
  void WriteWarningF(const char16_t* format, const T&... values) const {
    Write(kLogWarning, 2, format, values...);
  }
  template <class... T>
  void WriteInfoF(const char16_t* format, const T&... values) const {
    Write(kLogInfo, 3, format, values...);
  }

 private:
  template <class... T>
  void Write(DWORD type, DWORD level, const char16_t* format, const T&... values) const {
    if (is_enabled()) LogWriteW(log_, type, level, nullptr, 0, format, values...);
  }

  const bool is_enabled_;
  LogContext* log_ = nullptr;
};

}  // namespace framework
