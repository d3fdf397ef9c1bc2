/*
 * Judges a place by comparing its owner, group and mode with those of the installation folder, and
 * lets a root process become that folder's owner. Status is read anew at each call, so a changed
 * owner or mode counts at once. KeptReadable has to run before ActAsOwner, as it makes its copy
 * only while the process is still root.
 */
#include "platform/system/suite_access.h"

#include <grp.h>
#include <linux/capability.h>
#include <pwd.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <filesystem>
#include <system_error>

#include "platform/system/file.h"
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
  // Only one class of bits counts. With mode 0640 and only the group in common, the shift by 3
  // leaves 064: R_OK (4) is granted, W_OK (2) is not. A missing place has mode 0 and grants
  // nothing.
  return (it.st_mode >> shift & rights) == rights;
}

bool SuiteCanReach(const std::string& folder) {
  const uid_t owner = StatusOf(InstallationFolder()).st_uid;
  if (owner == 0 || owner == geteuid()) return true;
  // Both ways have to be open: the one to a link and the one to its target.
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

void ActAsOwner() {
  const struct stat home = StatusOf(InstallationFolder());
  if (geteuid() != 0 || home.st_uid == 0) return;
  const passwd* const owner = getpwuid(home.st_uid);
  const auto require = [](bool done) {
    if (!done) throw std::system_error(errno, std::generic_category(), "root cannot act as the installation's owner");
  };
  const gid_t group = home.st_gid;
  // Groups come first, since the right to change them goes with the user id. Without
  // PR_SET_KEEPCAPS the port capability would go too.
  require((owner ? initgroups(owner->pw_name, group) : setgroups(1, &group)) == 0 && prctl(PR_SET_KEEPCAPS, 1) == 0);
  require(setresgid(group, group, group) == 0 && setresuid(home.st_uid, home.st_uid, home.st_uid) == 0);
  setenv("HOME", owner ? owner->pw_dir : "/nonexistent", 1);

  __user_cap_header_struct version = {_LINUX_CAPABILITY_VERSION_3, 0};
  __user_cap_data_struct rights[_LINUX_CAPABILITY_U32S_3] = {};
  require(syscall(SYS_capget, &version, rights) == 0);
  const DWORD ports = rights[0].permitted & 1 << CAP_NET_BIND_SERVICE;
  // An ambient capability has to be both permitted and inheritable.
  rights[0] = {ports, ports, ports};
  rights[1] = {};
  require(syscall(SYS_capset, &version, rights) == 0);
  if (ports != 0) require(prctl(PR_CAP_AMBIENT, PR_CAP_AMBIENT_RAISE, CAP_NET_BIND_SERVICE, 0, 0) == 0);
}

std::string KeptReadable(const std::string& file) {
  const std::optional<std::string> content = geteuid() == 0 ? ReadWholeFile(file) : std::nullopt;
  const int copy = content ? memfd_create("copy", MFD_CLOEXEC) : -1;
  if (copy < 0) return file;
  // The descriptor stays open because the returned path leads through it.
  return write(copy, content->data(), content->size()) == ssize_t(content->size())
             ? "/proc/self/fd/" + std::to_string(copy)
             : file;
}

}  // namespace sys
