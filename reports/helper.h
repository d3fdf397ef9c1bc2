// What every part of the reporting engine works through: its log, its failures, its string tables, the caller's
// progress callback and the product's names.
#pragma once

#include <functional>
#include <string>

#include "common/log/log.h"
#include "outside/scanfw/strings.h"
#include "platform/com/error.h"
#include "reports/reports.h"

namespace reports {

// Ends a method or an exported function. It has been logged.
struct Failure {
  std::u16string reason;
  HRESULT code = E_FAIL;
};

class CHelper {
 public:
  enum Section { kReportStrings, kRuleNames };
  struct Brand {
    std::u16string company, copyright, product;
  };

  explicit CHelper(const char16_t* log_name = u"Reports");
  ~CHelper();
  CHelper(const CHelper&) = delete;
  CHelper& operator=(const CHelper&) = delete;

  template <class... T>
  void Info(const char16_t* format, const T&... values) const {
    if (debug_level_ >= 3) Log(kLogInfo, text::Format(format, values...));
  }
  template <class... T>
  void Warning(const char16_t* format, const T&... values) const {
    Log(kLogWarning, text::Format(format, values...));
  }
  template <class... T>
  void Error(const char16_t* format, const T&... values) const {
    Log(kLogError, text::Format(format, values...));
  }
  void LogComError(const _com_error& error) const;

  // These log an error and raise it as a Failure. The second adds the system's last error to the reason.
  [[noreturn]] void Fail(const std::u16string& reason, HRESULT code = E_FAIL) const;
  [[noreturn]] void FailOnFile(const char16_t* format, const std::string& path) const;
  // The border of the library: S_OK when `body` returns, else a failure with its reason as the error information.
  HRESULT Guard(const std::function<void()>& body) const;

  void OpenSection(Section section);  // raises a Failure
  // Empty when it is missing, or longer than `most`.
  std::u16string GetResourceStringVesk(const std::u16string& id, size_t most, Section section = kReportStrings) const;
  std::u16string Label(const char16_t* id) const { return GetResourceStringVesk(id, 31); }

  void set_progress(ReportProgress* callback) { progress_ = callback; }
  void Progress(int string_number, LONG step = 0) const;  // 601 for "ids_string601"

  void ReadProductStrings();
  const Brand& brand() const { return brand_; }

  static std::string InProductFolder(std::string_view name);
  static std::u16string FormatSize(LONGLONG bytes);
  static std::u16string FormatDay(text::OleDate date);
  static std::u16string FormatMoment(text::OleDate date);
  static std::u16string EscapeQuotes(std::u16string_view text);
  static std::u16string UnescapeQuotes(std::u16string_view text);
  static std::u16string CleanText(std::u16string text);

 private:
  void ReadSettings(const char16_t* log_name);
  void Log(LogEntryType type, const std::u16string& line) const;
  bool LoadScanfwLibrary();

  std::u16string registry_root_;
  LogContext* log_ = nullptr;
  DWORD debug_level_ = 0;
  ReportProgress* progress_ = nullptr;
  Brand brand_;

  decltype(VeskInitW)* open_section_ = nullptr;
  decltype(VeskLoadStringW)* load_string_ = nullptr;
  decltype(VeskUninit)* close_section_ = nullptr;
  StringTable* sections_[2] = {};
};

}  // namespace reports
