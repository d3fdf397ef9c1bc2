/*
 * Remembers the device and inode found at a path and compares them with what lies there later,
 * looking at most once per kLookPeriod.
 */
#include "platform/system/file_place.h"

#include <sys/stat.h>

namespace sys {
namespace {

constexpr DWORD kLookPeriod = 1000;  // milliseconds

}  // namespace

// Look() reads path_, which must therefore stay declared before file_.
FilePlace::FilePlace(std::string path) : path_(std::move(path)), file_(Look()) {}

bool FilePlace::HasAnotherFile() {
  if (TickCount() - last_look_ < kLookPeriod) return false;
  last_look_ = TickCount();
  const std::optional<Identity> file = Look();
  // file_ is never renewed, so a replacement is reported again at each later look.
  return file && file_ && file != file_;
}

std::optional<FilePlace::Identity> FilePlace::Look() const {
  struct stat file = {};
  return stat(path_.c_str(), &file) == 0 ? std::optional(Identity(file.st_dev, file.st_ino)) : std::nullopt;
}

}  // namespace sys
