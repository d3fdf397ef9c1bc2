// The SPF module's log. When it cannot be opened, lines are dropped.
#pragma once

#include "common/log/log.h"
#include "common/simplelog/simplelog.h"
#include "platform/system/installation.h"

namespace spf {

class Log {
 public:
  Log() { basicInitAutoLoggingA("ase_spf", 1, "ase_spf.txt", nullptr, sys::InstallationFolder().c_str(), &log_); }
  ~Log() { basicTermLogging(log_); }
  Log(const Log&) = delete;
  Log& operator=(const Log&) = delete;

  bool is_on() const { return basicIsLogging(log_, kLogInfo); }  // for more than errors

  template <class... T>
  void Info(const char* format, const T&... values) const {
    basicAddLogEntryA(log_, kLogInfo, format, values...);
  }
  template <class... T>
  void Error(const char* format, const T&... values) const {
    basicAddLogEntryA(log_, kLogError, format, values...);
  }

 private:
  LogContext* log_ = nullptr;
};

}  // namespace spf
