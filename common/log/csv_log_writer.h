// The file output of a log context: finds the file's place, writes one CSV row an entry with a dump of its data, and in
// buffered mode holds ordinary entries back until an error follows them in the same section.
#pragma once

#include <mutex>
#include <string>
#include <string_view>

#include "common/log/options.h"
#include "common/log/settings.h"
#include "common/log/shared_log_file.h"

namespace logging {

class CsvLogWriter {
 public:
  ~CsvLogWriter() { CloseFiles(); }

  // False when the options name no file, or name it in two ways.
  bool ConfigureFromOptions(const Options& options, const LogSettings& settings, bool buffered);
  // `path` is "path://" and a full path, or a name for a file in the log folder.
  void ConfigureExplicit(const LogSettings& settings, const std::string& path, DWORD size_limit);

  bool WriteEntry(DWORD type, DWORD level, const void* data, DWORD length, std::u16string_view text);
  void CloseFiles();

 private:
  std::string FormatRow(DWORD type, DWORD level, std::u16string_view text) const;
  void StampTime(std::string* lines);
  bool WriteBuffered(DWORD type, std::string_view lines);
  bool FlushBuffer();

  std::mutex files_lock_;
  SharedLogFile log_;
  sys::File buffer_;
  std::string buffer_path_;  // empty unless the buffered mode is on
  std::u16string source_;

  static constexpr size_t kTimeSize = 24;  // "2026-12-26,09:05:00,123,"
  char time_[kTimeSize + 1] = {};          // of the last entry; most share their second with the one before
  text::FileTime second_ = 0;
};

}  // namespace logging
