#include "platform/system/mount_number.h"

#include <sys/stat.h>
#include <sys/sysmacros.h>

#include <filesystem>
#include <fstream>

#include "platform/text/format.h"

namespace sys {

// Linux makes a folder for each mounted disk, and numbers those that it has made. Mounts have numbers, too, but the
// next one gets that of the last.
DWORD MountNumber(const std::string& folder) {
  struct stat status;
  if (stat(folder.c_str(), &status) != 0) return 0;
  std::error_code error;
  const std::string number = text::Format("%lu:%lu", DWORD(major(status.st_dev)), DWORD(minor(status.st_dev)));
  const std::string name = std::filesystem::read_symlink("/sys/dev/block/" + number, error).filename();
  std::string boot;
  std::getline(std::ifstream("/proc/sys/kernel/random/boot_id"), boot);
  for (const char* kind : {"/sys/fs/ext4/", "/sys/fs/xfs/"}) {
    if (name.empty() || boot.empty() || stat((kind + name).c_str(), &status) != 0) continue;
    return DWORD(std::hash<std::string>()(boot + std::to_string(status.st_ino))) | 1;
  }
  return 0;
}

}  // namespace sys
