// Text files to which several processes append.
#pragma once

#include <string>
#include <string_view>

#include "platform/system/file.h"
#include "platform/system/named_mutex.h"
#include "platform/text/types.h"

namespace sys {

// Stays open between its lines. Used by one thread at a time.
class PLATFORM_API LineFile {
 public:
  // A file that would grow beyond the limit becomes X.bak, in place of an earlier one, and a new one begins. 0 means no
  // limit. `mode` is that of a new file.
  explicit LineFile(std::string path, ULONGLONG size_limit = 0, DWORD mode = kGroupFile);

  // Appends whole lines, or nothing when it fails; the file is made when it is missing.
  bool Append(std::string_view lines);

 private:
  // The file's size; nothing when it can't be opened.
  std::optional<ULONGLONG> Open();

  const std::string path_;
  const ULONGLONG size_limit_;
  const DWORD mode_;
  NamedMutex lock_;
  File file_;
};

inline bool AppendLines(const std::string& path, std::string_view lines) {
  return LineFile(path).Append(lines);
}

}  // namespace sys
