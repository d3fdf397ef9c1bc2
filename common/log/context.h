// An open log: how much it writes, and where to.
#pragma once

#include <atomic>
#include <optional>
#include <string_view>

#include "common/log/csv_log_writer.h"
#include "common/log/log.h"
#include "common/log/settings.h"
#include "common/util/lock.h"

struct LogContext {
 public:
  // Texts are terminated, since callbacks get them. After a failed open the context serves for nothing.
  template <class Char>
  bool OpenFromOptions(std::basic_string_view<Char> list, text::Args values);
  template <class Char>
  bool OpenExplicit(std::basic_string_view<Char> source, std::basic_string_view<Char> path, DWORD outputs, DWORD value,
                    const LogCallbacks* callbacks, DWORD locking);
  bool is_open() const { return open_; }
  void Close();

  void SetLevel(DWORD level);
  bool Drops(DWORD level) const { return level > level_.load(std::memory_order_relaxed); }

  template <class Char>
  bool Write(DWORD type, DWORD level, const void* data, DWORD length, std::basic_string_view<Char> format,
             text::Args values);

 private:
  bool SetOutputs(DWORD outputs, const LogCallbacks* callbacks, DWORD locking);

  std::optional<logging::LogSettings> settings_;
  std::atomic<DWORD> level_ = 1;
  std::atomic<bool> open_ = false;
  DWORD outputs_ = 0;
  DWORD locking_ = 0;
  LogCallbacks callbacks_ = {};
  logging::CsvLogWriter file_;
  std::optional<util::CHlpMutex> lock_;  // other programs that log under its name wait for it, too
};
