// The scrubber's log: one for the process, shared by all its objects and closed with the last of them.
#pragma once

#include <string>

#include "common/log/log.h"

namespace htmlclean {

// Every object holds one.
class LogUser {
 public:
  LogUser();
  ~LogUser();
  LogUser(const LogUser&) = delete;
  LogUser& operator=(const LogUser&) = delete;
};

// Opens the log in the log folder of the product that the ini file names, in place of an earlier one.
HRESULT OpenLog(const std::string& ini_path, const char* source);

void WriteLog(LogEntryType type, const char* format, text::Args values);

template <class... T>
void LogInformation(const char* format, const T&... values) {
  const text::Arg args[] = {text::Arg(values)..., text::Arg(0)};
  WriteLog(kLogInfo, format, text::Args(args, sizeof...(T)));
}
template <class... T>
void LogWarning(const char* format, const T&... values) {
  const text::Arg args[] = {text::Arg(values)..., text::Arg(0)};
  WriteLog(kLogWarning, format, text::Args(args, sizeof...(T)));
}
template <class... T>
void LogError(const char* format, const T&... values) {
  const text::Arg args[] = {text::Arg(values)..., text::Arg(0)};
  WriteLog(kLogError, format, text::Args(args, sizeof...(T)));
}

}  // namespace htmlclean
