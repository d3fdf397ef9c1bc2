// A log file that several programs write at once. An entry is appended in one write, so lines never mix; a file that
// grows past its limit becomes the backup, and a new one takes its place under all its writers.
#pragma once

#include <sys/types.h>

#include <string>
#include <string_view>

#include "platform/system/file.h"

namespace logging {

class SharedLogFile {
 public:
  void SetPlace(const std::string& path, DWORD size_limit);

  // Opens what stands at the path, unless that is open already, and makes a new log where nothing stands.
  bool Open();
  void Close() { file_.Close(); }

  // Whole lines; false when they could not be written.
  bool Append(std::string_view lines);

 private:
  bool IsAtPath();
  bool OpenExisting();
  bool StartsLikeLog() const;
  bool EndsInsideLine();
  bool StartNewFile(bool keep_old);
  void Rotate();
  void RotateUnlessDone();

  std::string path_;
  std::string backup_;
  DWORD size_limit_ = 0;
  sys::File file_;
  dev_t device_ = 0;  // with inode_: which file is open
  ino_t inode_ = 0;
  ULONGLONG size_ = 0;     // at the last look
  ULONGLONG own_end_ = 0;  // where this writer's last entry ended
};

}  // namespace logging
