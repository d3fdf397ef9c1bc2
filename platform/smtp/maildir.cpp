/*
 * Turns mailbox names into folder names, and makes or renames the folders that keep mail in tmp,
 * cur and new. A name is cleaned and encoded one level at a time, and a folder with a name in
 * another form is renamed, or emptied into the one that has the encoded name. Making a Maildir
 * adds just what is missing, and gives rights only to folders that the same call has made.
 */
#include "platform/smtp/maildir.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "platform/net/mailbox_name.h"
#include "platform/system/error.h"
#include "platform/system/file.h"
#include "platform/system/folder_flush.h"
#include "platform/system/local_socket.h"
#include "platform/system/path.h"
#include "platform/system/successor.h"
#include "platform/text/convert.h"

namespace smtp {
namespace {

// A folder that cannot get them goes again, or it would count as made.
bool GiveRights(const std::string& folder, const std::optional<FolderRights>& rights) {
  if (!rights) return true;
  const sys::Socket opened(open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
  // The group is set before the mode, so the mode's group rights don't go to the group that the
  // folder was made with.
  if (fchown(opened.descriptor(), -1, rights->group) == 0 && fchmod(opened.descriptor(), rights->mode) == 0)
    return true;
  // The reason is kept before rmdir, which may set errno too.
  sys::FailWithErrno();
  rmdir(folder.c_str());
  return false;
}

}  // namespace

std::string MaildirLevel(std::string_view name) {
  std::u16string level = text::FromUtf8(name);
  // A dot would start another level and a slash another folder: "a.b/c" becomes "a_b_c" before it
  // is encoded. "a.b" and "a_b" therefore get the same folder.
  std::ranges::replace_if(
      level, [](char16_t c) { return c == u'.' || c == u'/' || c < 0x20 || c == 0x7F; }, u'_');
  return "." + net::EncodeMailboxName(level);
}

void RenameForReaders(const std::string& maildir, const std::string& folder) {
  if (net::IsMailboxName(folder)) return;
  const std::string old_place = maildir + '/' + folder;
  const std::string place = maildir + '/' + net::EncodeMailboxName(text::FromUtf8(folder));
  if (!sys::FolderExists(place) && sys::MoveFile(old_place, place, false)) return void(sys::FlushFolder(maildir));
  // Reached when the encoded folder exists already or the rename failed: the mails then move one
  // by one.
  for (const char* part : {"/tmp", "/cur", "/new"}) {
    for (const sys::FoundFile& mail : sys::FindFiles(old_place + part, "*").value_or(std::vector<sys::FoundFile>())) {
      const std::string name = sys::JoinPath(part, mail.name);
      sys::MoveFile(old_place + name, place + name, false);
    }
    rmdir((old_place + part).c_str());
  }
  // rmdir takes only an empty folder, so mail that could not be moved stays where it is.
  rmdir(old_place.c_str());
}

bool MakeMaildir(const std::string& folder, const std::optional<FolderRights>& rights) {
  if (!sys::FolderExists(folder) && !(sys::MakeLastingFolder(folder) && GiveRights(folder, rights))) return false;
  bool is_new = false;
  for (const char* part : {"/tmp", "/cur", "/new"}) {
    if (sys::FolderExists(folder + part)) continue;
    // Another process may make the part after the check above. That is no failure, and the part
    // keeps the rights it got there.
    if (sys::MakeFolder(folder + part) ? !GiveRights(folder + part, rights)
                                       : sys::LastError() != ERROR_ALREADY_EXISTS) {
      return false;
    }
    is_new = true;
  }
  return !is_new || sys::FlushFolder(folder);
}

}  // namespace smtp
