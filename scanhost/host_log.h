// The log of an object of the scan host.
//
//   const OperationLog log(log_, u"CScanEngine::Init");
//   log.Begin();                         // "CScanEngine::Init >>"
//   log.Info(u"contextid[%d]", id);      // "CScanEngine::Init - contextid[1]"
//   return log.End(result);              // "CScanEngine::Init [0x0] <<"
#pragma once

#include <string>

#include "common/log/log.h"

class HostLog {
 public:
  HostLog() = default;
  HostLog(const HostLog&) = delete;
  HostLog& operator=(const HostLog&) = delete;
  ~HostLog();  // with a last line

  // `source` stands in each line, and in the first one. The file lies in the log folder.
  bool Open(std::u16string_view source, std::u16string_view file);

  template <class... T>
  void Write(DWORD type, const char16_t* format, const T&... values) const {
    // Errors are lines of level 1, information of level 3.
    if (context_) LogWriteW(context_, type, type + 1, nullptr, 0, format, values...);
  }

 private:
  LogContext* context_ = nullptr;
  std::u16string source_;
};

class OperationLog {
 public:
  OperationLog(const HostLog& log, std::u16string_view operation) : log_(log), operation_(operation) {}

  template <class... T>
  void Info(std::u16string_view format, const T&... values) const {
    Write(kLogInfo, u" - ", format, values...);
  }
  template <class... T>
  void Error(std::u16string_view format, const T&... values) const {
    Write(kLogError, u" - ", format, values...);
  }

  void Begin() const { Write(kLogInfo, u" ", u">>"); }
  void End() const { Write(kLogInfo, u" ", u"<<"); }
  HRESULT End(HRESULT result) const {
    Write(kLogInfo, u" ", u"[0x%X] <<", result);
    return result;
  }

 private:
  template <class... T>
  void Write(DWORD type, std::u16string_view separator, std::u16string_view format, const T&... values) const {
    log_.Write(type, std::u16string(operation_).append(separator).append(format).c_str(), values...);
  }

  const HostLog& log_;
  const std::u16string_view operation_;
};
