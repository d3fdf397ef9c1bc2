// What the module finds out about itself at the first call into it, and its log. Errors are always written; warnings
// and ordinary lines from debug level 1 on.
#pragma once

#include <string>

#include "common/log/log.h"
#include "platform/com/error.h"
#include "platform/text/format.h"

namespace disclaimer {

const std::u16string& BaseKey();  // the product's key in the registry
inline std::u16string ConfigKey() {
  return BaseKey() + u"\\config";
}

// A line of the log's width.
std::u16string Ruler(char16_t sign);

class Log {
 public:
  // With an owner, each line begins with its address.
  explicit Log(const void* owner = nullptr) : owner_(owner) {}

  template <class... T>
  void Error(std::u16string_view format, const T&... values) const {
    Write(kLogError, 0, format, values...);
  }
  template <class... T>
  void Warning(std::u16string_view format, const T&... values) const {
    Write(kLogWarning, 1, format, values...);
  }
  // A warning that is always written.
  template <class... T>
  void Alert(std::u16string_view format, const T&... values) const {
    Write(kLogWarning, 0, format, values...);
  }
  template <class... T>
  void Info(std::u16string_view format, const T&... values) const {
    Write(kLogInfo, 1, format, values...);
  }
  template <class... T>
  void Note(std::u16string_view format, const T&... values) const {
    Write(kLogInfo, 2, format, values...);
  }
  template <class... T>
  void Detail(std::u16string_view format, const T&... values) const {
    Write(kLogInfo, 3, format, values...);
  }

  // Logs an error and gives E_FAIL.
  template <class... T>
  HRESULT Fail(std::u16string_view format, const T&... values) const {
    Error(format, values...);
    return E_FAIL;
  }
  // The step's own line, and all that the error tells.
  void ComError(std::u16string_view line, const _com_error& error) const;

  // Takes over a debug level that was changed in the registry.
  void FollowDebugLevel() const;

 private:
  template <class... T>
  void Write(DWORD type, DWORD level, std::u16string_view format, const T&... values) const {
    if (!LogsLevel(level)) return;
    const text::Arg args[] = {text::Arg(values)..., text::Arg(0)};
    WriteArgs(type, level, format, text::Args(args, sizeof...(T)));
  }
  static bool LogsLevel(DWORD level);
  void WriteArgs(DWORD type, DWORD level, std::u16string_view format, text::Args values) const;

  const void* owner_;
};

// At most once a second, for reading the registry takes as long as stamping a mail.
bool IsDebugLevelDue();

void LogComError(const _com_error& error);
void LogProviderError(const _com_error& error);  // of a database

}  // namespace disclaimer
