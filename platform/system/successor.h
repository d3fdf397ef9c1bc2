// Files and folders that are on the disk for good once they are there.
#pragma once

#include <string>

#include "platform/system/file.h"

namespace sys {

// A file that is written under a hidden name and takes its place only when it is complete. Unless it took one, nothing
// of it stays.
class PLATFORM_API Successor {
 public:
  Successor() = default;
  ~Successor();
  Successor(const Successor&) = delete;
  Successor& operator=(const Successor&) = delete;

  bool Open(const std::string& folder, DWORD mode);
  File& file() { return file_; }

  // Flushes the file and gives it its name. Without `replace` it fails with 183 when the name is taken; it can then try
  // another one.
  bool TakePlace(const std::string& path, bool replace);
  // For a disk that the caller flushes later; it replaces another file. Until then a power failure may take the file,
  // but ext4 and XFS leave no name without its content.
  bool TakePlaceUnflushed(const std::string& path);

 private:
  bool Move(const std::string& path, bool replace);

  File file_;
  std::string hidden_;  // empty when there is nothing to clean up
};

// Gives an open file the group and mode of another, and its owner where that is allowed.
PLATFORM_API bool CopyAccess(const std::string& from, File& to);

// As MakeFolder, and a success when it exists.
PLATFORM_API bool MakeLastingFolder(const std::string& path);

}  // namespace sys
