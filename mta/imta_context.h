// The face that an engine shows to its own parts: where they log, and which engine they belong to.
//
//   const OperationLog log(context, this, u"CMTAActions::Init");
//   log.Error(u"Initializating Unsuccessful [%#X]", result);
//
// Texts above the log's level are not even formatted.
#pragma once

#include "common/log/log.h"
#include "platform/com/unknown.h"
#include "platform/text/format.h"

class CIMTAContext {
 public:
  virtual DWORD GetEngineId() const = 0;
  virtual bool LogsLevel(DWORD level) const = 0;  // of the debug log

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

  virtual void WriteLogArgs(DWORD type, DWORD level, std::u16string_view format, text::Args values) = 0;
  virtual void WriteAdminLogArgs(DWORD type, DWORD level, std::u16string_view format, text::Args values) = 0;
};

// The lines of an object's operation: "this[0x1234],CMTAActions::Init," and the text.
class OperationLog {
 public:
  OperationLog(CIMTAContext* context, const void* object, std::u16string_view operation)
      : context_(context), object_(object), operation_(operation) {}

  template <class... T>
  void Error(std::u16string_view format, const T&... values) const {
    Write(kLogError, 1, format, values...);
  }
  template <class... T>
  void Warning(std::u16string_view format, const T&... values) const {
    Write(kLogWarning, 2, format, values...);
  }
  template <class... T>
  void Trace(std::u16string_view format, const T&... values) const {
    Write(kLogInfo, 2, format, values...);
  }

 private:
  template <class... T>
  void Write(DWORD type, DWORD level, std::u16string_view format, const T&... values) const {
    if (!context_->LogsLevel(level)) return;
    context_->WriteLog(type, level, u"this[0x%X],%s,%s", object_, operation_, text::Format(format, values...));
  }

  CIMTAContext* const context_;
  const void* const object_;
  const std::u16string_view operation_;
};

// How many references an object has, which only a log wants to know.
inline ULONG References(IUnknown* object) {
  object->AddRef();
  return object->Release();
}
