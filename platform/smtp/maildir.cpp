#include "platform/smtp/maildir.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "platform/system/error.h"
#include "platform/system/folder_flush.h"
#include "platform/system/local_socket.h"
#include "platform/system/successor.h"

namespace smtp {
namespace {

// A folder that cannot get them goes again, or it would count as made.
bool GiveRights(const std::string& folder, const std::optional<FolderRights>& rights) {
  if (!rights) return true;
  const sys::Socket opened(open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
  if (fchown(opened.descriptor(), -1, rights->group) == 0 && fchmod(opened.descriptor(), rights->mode) == 0)
    return true;
  sys::FailWithErrno();
  rmdir(folder.c_str());
  return false;
}

}  // namespace

std::string MaildirLevel(std::string_view name) {
  std::string level = ".";
  for (const char c : name) level += c == '.' || c == '/' || BYTE(c) < 0x20 || c == 0x7F ? '_' : c;
  return level;
}

bool MakeMaildir(const std::string& folder, const std::optional<FolderRights>& rights) {
  if (!sys::FolderExists(folder) && !(sys::MakeLastingFolder(folder) && GiveRights(folder, rights))) return false;
  bool is_new = false;
  for (const char* part : {"/tmp", "/cur", "/new"}) {
    if (sys::FolderExists(folder + part)) continue;
    if (sys::MakeFolder(folder + part) ? !GiveRights(folder + part, rights)
                                       : sys::LastError() != ERROR_ALREADY_EXISTS) {
      return false;
    }
    is_new = true;
  }
  return !is_new || sys::FlushFolder(folder);
}

}  // namespace smtp
