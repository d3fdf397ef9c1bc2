// The statistics of an engine: a file with a line for each message, which says how long each module took.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "platform/system/file.h"

class StatisticsFile {
 public:
  // A new file whose header names the modules.
  bool Open(const std::string& path, const std::vector<std::u16string>& modules);
  void Close() { file_.Close(); }
  bool is_open() const { return file_.is_open(); }

  // Times are in milliseconds. The line is returned as it was written, without its end.
  std::u16string Write(std::u16string_view message_id, DWORD total_time, std::span<const DWORD> times);

 private:
  void WriteLine(std::u16string_view line);

  sys::File file_;
};
