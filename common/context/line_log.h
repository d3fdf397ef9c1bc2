// A log file of lines. Those above its level, and those written while it is closed, are dropped; long ones are cut.
#pragma once

#include <atomic>
#include <shared_mutex>

#include "common/log/log.h"
#include "platform/com/error.h"

constexpr size_t kLogLineRoom = 1024;  // with the final zero

class LineLog {
 public:
  LineLog() = default;
  ~LineLog() { Close(); }
  LineLog(const LineLog&) = delete;
  LineLog& operator=(const LineLog&) = delete;

  // `source` stands in each line.
  bool Open(std::u16string_view source, const std::string& path, DWORD size_limit, DWORD level);
  void Close();

  void SetLevel(DWORD level);
  bool LogsLevel(DWORD level) const { return level <= level_.load(std::memory_order_relaxed); }

  template <class... T>
  void Write(DWORD type, DWORD level, std::u16string_view format, const T&... values) {
    if (!LogsLevel(level)) return;
    const text::Arg args[] = {text::Arg(values)..., text::Arg(0)};
    WriteArgs(type, level, format, text::Args(args, sizeof...(T)));
  }
  void WriteArgs(DWORD type, DWORD level, std::u16string_view format, text::Args values);
  // All that a failed COM call tells. The frame is the first and the last line, the rule stands below the title.
  void WriteError(const _com_error& error, std::u16string_view frame, std::u16string_view rule);

 private:
  std::shared_mutex context_lock_;  // taken alone to open and close, together to write
  LogContext* context_ = nullptr;
  std::atomic<DWORD> level_ = 0;
};
