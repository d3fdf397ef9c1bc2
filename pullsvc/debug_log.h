// The service's own log, log/PopService.log. Any thread writes to it.
#pragma once

#include <string>
#include <string_view>

#include "platform/text/format.h"

namespace pullsvc {

enum When { kInDebugMode, kAlways };

constexpr ULONGLONG kLargestLog = 5 * 1024 * 1024;

// Reads the setting Debug. Until then the mode is on.
void SetDebugMode(const std::u16string& registry_root);
bool IsDebugMode();

// What stands in front of a line: "04/03/2011 09:05:07 ".
std::string LogTime();

void DebugLog(When when, std::string_view text);
void DebugLogArgs(std::string_view format, text::Args values);

template <class... T>
void DebugLogF(When when, std::string_view format, const T&... values) {
  if (when == kInDebugMode && !IsDebugMode()) return;
  const text::Arg args[] = {text::Arg(values)...};
  DebugLogArgs(format, args);
}

// In a handler: writes what was caught, below a line that begins with `place` and ends with `detail`.
void LogException(const std::string& place, const std::string& detail = {});

// Writes a line when a function is entered, and one when it is left.
class FunctionTrace {
 public:
  explicit FunctionTrace(const char* name) : name_(name) { Write(">> "); }
  ~FunctionTrace() { Write("<< "); }

 private:
  void Write(const char* sign) const;

  const char* const name_;
};

}  // namespace pullsvc
