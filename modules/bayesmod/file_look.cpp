/*
 * Gathers what stat tells of a file into one value to compare with a later look; a failed stat
 * gives nothing.
 */
#include "modules/bayesmod/file_look.h"

#include <sys/stat.h>

#include "platform/text/convert.h"

namespace bayesmod {

FileLook LookAt(const std::u16string& path) {
  struct stat file;
  if (stat(text::ToUtf8(path).c_str(), &file) != 0) return std::nullopt;
  return FileLook({std::int64_t(file.st_dev), std::int64_t(file.st_ino), file.st_size, file.st_mtim.tv_sec,
                   file.st_mtim.tv_nsec, file.st_ctim.tv_sec, file.st_ctim.tv_nsec});
}

}  // namespace bayesmod
