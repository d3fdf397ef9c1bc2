#include "command/installation_check.h"

#include <grp.h>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>

#include "platform/system/error.h"
#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/system/layout.h"
#include "platform/system/path.h"
#include "platform/system/product_key.h"
#include "platform/system/registry.h"
#include "platform/system/settings_check.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

namespace {

uid_t OwnerOf(const std::string& path) {
  struct stat state = {};
  return stat(path.c_str(), &state) == 0 ? state.st_uid : geteuid();
}

std::string NameOf(uid_t account) {
  const passwd* const entry = getpwuid(account);
  return entry ? entry->pw_name : std::to_string(account);
}

// The group that shares the folder; nullptr when none does.
const group* GroupOf(const std::string& folder) {
  constexpr mode_t kShared = S_ISGID | S_IRWXG;
  struct stat state = {};
  return stat(folder.c_str(), &state) == 0 && (state.st_mode & kShared) == kShared ? getgrgid(state.st_gid) : nullptr;
}

// Somebody else, such as root, may have run a command in an installation of this account's own. A shared one is closed
// to those who aren't in its group yet, or weren't when they logged in.
std::string RemedyFor(const std::string& path) {
  const std::string folder = sys::InstallationFolder(), account = NameOf(geteuid());
  if (OwnerOf(path) == geteuid()) return "";
  if (OwnerOf(folder) == geteuid())
    return text::Format(". End what runs there, and take it back with: sudo chown -R %s '%s'", account, folder);
  const group* const sharing = path == folder ? GroupOf(folder) : nullptr;
  if (!sharing) return "";
  return text::Format(". Log in again once you are in its group: sudo usermod --append --groups %s %s",
                      sharing->gr_name, account);
}

std::string Check(const std::string& path, int access_needed, bool may_be_missing = false) {
  if (access(path.c_str(), access_needed) == 0 || (may_be_missing && errno == ENOENT)) return "";
  if (errno != EACCES) {
    sys::FailWithErrno(path);
    return text::Format("%s cannot be used: %S", path, sys::ErrorText(sys::LastError()));
  }
  return text::Format("this account may not use %s, which belongs to %s", path, NameOf(OwnerOf(path))) +
         RemedyFor(path);
}

// Its settings would have it write into the old place.
std::string CheckPlace() {
  sys::RegKey product;
  product.Open(sys::RegRoot::kLocalMachine, sys::ProductKey());
  const std::string named = text::ToUtf8(product.Text(u"Path").value_or(u""));
  std::error_code missing;
  if (named.empty() || std::filesystem::equivalent(named, sys::InstallationFolder(), missing)) return "";
  return text::Format("this installation was made in %s. To use it here, run %s", named,
                      sys::JoinPath(sys::ProgramFolder(), "quillon-setup"));
}

}  // namespace

std::string FindUnusableFile(DWORD patience) {
  constexpr int kFile = R_OK | W_OK, kFolder = R_OK | W_OK | X_OK;
  for (const std::string& folder : {sys::InstallationFolder(), sys::RunFolder(), sys::TempFolder(), sys::LogFolder()}) {
    if (std::string fault = Check(folder, kFolder); !fault.empty()) return fault;
  }
  for (const char* name : {sys::kRegistryFile, sys::kConfigDatabase}) {
    if (std::string fault = Check(sys::JoinPath(sys::InstallationFolder(), name), kFile); !fault.empty()) return fault;
  }
  if (std::string fault = sys::FindUnusableSettings(patience); !fault.empty()) return fault;
  // An engine does not start without its logs, and another account may have made them. One that is just being rotated
  // may be gone by now.
  for (const sys::FoundFile& log : sys::FindFiles(sys::LogFolder(), "*").value_or(std::vector<sys::FoundFile>())) {
    if (log.is_folder) continue;
    const std::string path = sys::JoinPath(sys::LogFolder(), log.name);
    if (std::string fault = Check(path, kFile, true); !fault.empty()) return fault;
  }
  return CheckPlace();
}
