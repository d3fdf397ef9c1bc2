// The face that an engine shows to its own parts: where they log, and which engine they belong to.
//
//   context->Error(u"this[0x%X],CMTAActions::Init,Initializating Unsuccessful [%#X]", this, result);
//
// Texts above the log's level are not even formatted.
#pragma once

#include "common/log/log.h"
#include "platform/text/format.h"

class CIMTAContext {
 public:
  virtual DWORD GetEngineId() const = 0;

  // A line of the debug log.
  template <class... T>
  void WriteLog(DWORD type, DWORD level, std::u16string_view format, const T&... values) {
    if (!LogsLevel(level)) return;
    const text::Arg args[] = {text::Arg(values)..., text::Arg(0)};
    WriteLogArgs(type, level, format, text::Args(args, sizeof...(T)));
  }
  // A line of the log that the engine keeps for the administrator.
  template <class... T>
  void WriteAdminLog(DWORD type, DWORD level, std::u16string_view format, const T&... values) {
    const text::Arg args[] = {text::Arg(values)..., text::Arg(0)};
    WriteAdminLogArgs(type, level, format, text::Args(args, sizeof...(T)));
  }

  template <class... T>
  void Error(std::u16string_view format, const T&... values) {
    WriteLog(kLogError, 1, format, values...);
  }
  template <class... T>
  void Warning(std::u16string_view format, const T&... values) {
    WriteLog(kLogWarning, 2, format, values...);
  }
  template <class... T>
  void Trace(std::u16string_view format, const T&... values) {
    WriteLog(kLogInfo, 2, format, values...);
  }

 protected:
  ~CIMTAContext() = default;

  virtual bool LogsLevel(DWORD level) const = 0;
  virtual void WriteLogArgs(DWORD type, DWORD level, std::u16string_view format, text::Args values) = 0;
  virtual void WriteAdminLogArgs(DWORD type, DWORD level, std::u16string_view format, text::Args values) = 0;
};
