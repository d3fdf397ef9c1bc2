#include "platform/system/suite_access.h"

#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>

#include "platform/system/installation.h"

namespace sys {
namespace {

namespace fs = std::filesystem;

// Zeroes for a missing one.
struct stat StatusOf(const fs::path& path) {
  struct stat status = {};
  stat(path.c_str(), &status);
  return status;
}

}  // namespace

bool SuiteMay(DWORD rights, const std::string& path) {
  const struct stat home = StatusOf(InstallationFolder()), it = StatusOf(path);
  const int shift = it.st_uid == home.st_uid ? 6 : it.st_gid == home.st_gid ? 3 : 0;
  return (it.st_mode >> shift & rights) == rights;
}

bool SuiteCanReach(const std::string& folder) {
  const uid_t owner = StatusOf(InstallationFolder()).st_uid;
  if (owner == 0 || owner == geteuid()) return true;
  for (fs::path path : {fs::path(folder), fs::canonical(folder)}) {
    for (; path.has_relative_path(); path = path.parent_path())
      if (!SuiteMay(X_OK, path)) return false;
  }
  return true;
}

bool SharesNewFiles(const std::string& folder) {
  const struct stat home = StatusOf(InstallationFolder()), it = StatusOf(folder);
  return !(home.st_mode & S_ISGID) || (it.st_mode & S_ISGID && it.st_gid == home.st_gid);
}

}  // namespace sys
