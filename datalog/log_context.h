// What each object of the data logging engine knows of its installation, and its log.
#pragma once

#include <atomic>
#include <optional>
#include <string>

#include "common/log/log.h"
#include "platform/com/error.h"

namespace datalog {

class CDatalogLogContext {
 public:
  CDatalogLogContext() = default;
  ~CDatalogLogContext();
  CDatalogLogContext(const CDatalogLogContext&) = delete;
  CDatalogLogContext& operator=(const CDatalogLogContext&) = delete;

  // Opens the log, whose name is `log_name` and `log_number`. False when a setting is missing; entries are lost then.
  bool ReadSettings(const char16_t* ini_path, const char16_t* log_name, LONG instance, LONG log_number);

  LONG instance() const { return instance_; }
  const std::u16string& product_path() const { return product_path_; }  // ends in a separator

  template <class... T>
  void Info(const char16_t* format, const T&... values) const {
    if (logs_everything_) LogWriteW(log_, kLogInfo, 3, nullptr, 0, format, values...);
  }
  template <class... T>
  void Warning(const char16_t* format, const T&... values) const {
    if (log_) LogWriteW(log_, kLogWarning, 2, nullptr, 0, format, values...);
  }
  template <class... T>
  void Error(const char16_t* format, const T&... values) const {
    if (is_cancelled_) return Info(format, values...);
    if (log_) LogWriteW(log_, kLogError, 1, nullptr, 0, format, values...);
  }
  void LogComError(const _com_error& error) const;
  // What fails because its work was cancelled is no error.
  void SetCancelled(bool is_cancelled) { is_cancelled_ = is_cancelled; }

  // Values of the instance's key.
  std::optional<std::u16string> ReadRegistryString(const char16_t* name) const;
  std::optional<DWORD> ReadRegistryDword(const char16_t* name) const;
  bool WriteRegistryDword(const char16_t* name, DWORD value) const;

 private:
  void CloseLog();

  LONG instance_ = 0;
  std::u16string instance_key_;
  std::u16string product_path_;
  LogContext* log_ = nullptr;
  bool logs_everything_ = false;
  std::atomic<bool> is_cancelled_ = false;
};

}  // namespace datalog
