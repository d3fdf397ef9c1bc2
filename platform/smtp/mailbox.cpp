#include "platform/smtp/mailbox.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

#include "platform/net/url.h"
#include "platform/smtp/mail_file.h"
#include "platform/smtp/maildir.h"
#include "platform/system/error.h"
#include "platform/system/file.h"
#include "platform/system/folder_flush.h"
#include "platform/system/installation.h"
#include "platform/system/long_wait.h"
#include "platform/system/path.h"
#include "platform/text/compare.h"
#include "platform/text/escape.h"

namespace smtp {
namespace {

constexpr size_t kLongestName = 250;  // of a folder; file systems take 255

std::string Encode(std::string_view address) {
  std::string name = text::PercentEncoded(text::ToLower(address), "-_+=.");
  if (name.starts_with('.')) name.replace(0, 1, "%2E");
  return name;
}

constexpr std::string_view kPartOfName = "%-";  // at the end of a folder; in no encoded name

void AddOwners(const std::string& folder, const std::string& first_part, std::vector<std::string>* owners) {
  for (const sys::FoundFile& file : sys::FindFiles(folder, "*").value_or(std::vector<sys::FoundFile>())) {
    const std::string path = sys::JoinPath(folder, file.name), name = first_part + file.name;
    if (name.ends_with(kPartOfName))
      AddOwners(path, name.substr(0, name.size() - kPartOfName.size()), owners);
    else if (sys::FolderExists(path + "/new"))
      owners->push_back(net::UnescapeUrl(name));
  }
}

std::string Subfolder(std::string_view name) {
  std::string folder;
  while (!name.empty()) {
    const std::string_view level = name.substr(0, name.find_first_of("/\\"));
    if (!level.empty()) folder += MaildirLevel(level);
    name.remove_prefix(std::min(level.size() + 1, name.size()));
  }
  return folder;
}

// The parts of a long name lie in each other.
bool MakeMailbox(const std::string& folder) {
  const std::string all = AllMailboxesFolder();
  if (!sys::MakeLastingFolder(all)) return false;
  for (size_t end = all.size(); (end = folder.find('/', end + 1)) != folder.npos;) {
    if (!sys::MakeLastingFolder(folder.substr(0, end))) return false;
  }
  return MakeMaildir(folder);
}

bool LiesOn(dev_t disk, const std::string& path) {
  struct stat status;
  return disk != 0 && stat(path.c_str(), &status) == 0 && status.st_dev == disk;
}

}  // namespace

std::string AllMailboxesFolder() {
  return sys::JoinPath(sys::InstallationFolder(), "mailboxes");
}

std::string MailboxFolder(std::string_view address) {
  std::string folder = AllMailboxesFolder() + "/";
  std::string name = Encode(address);
  // The part of a long one is nobody's mailbox.
  for (; name.size() > kLongestName; name.erase(0, kLongestName))
    folder.append(name, 0, kLongestName).append(kPartOfName).append("/");
  return folder + name;
}

std::vector<std::string> MailboxOwners() {
  std::vector<std::string> owners;
  AddOwners(AllMailboxesFolder(), "", &owners);
  return owners;
}

std::string RefusedMailboxesFile() {
  return sys::JoinPath(sys::RunFolder(), "refused-mailboxes");
}

HRESULT MailboxCopies::Store(std::string_view address, std::string_view folder) {
  if (address.empty()) return E_INVALIDARG;
  std::string maildir = MailboxFolder(address);
  bool is_made = MakeMailbox(maildir);
  const std::string subfolder = Subfolder(folder);
  if (is_made && !subfolder.empty()) {
    maildir += '/' + subfolder;
    is_made = MakeMaildir(maildir);
  }
  if (!is_made) return HRESULT_FROM_WIN32(sys::LastError());

  const std::string path = maildir + "/new/" + file_.name;
  MailFile mail;
  const bool is_linked = LinkTo(path);
  const HRESULT result = is_linked ? S_OK : mail.Write(maildir + "/tmp", 0600, file_.head, message_.get());
  if (FAILED(result)) return result;
  const sys::LongWait disk;  // mails that wait for it at the same time share its flushes
  const bool is_flushed_later = LiesOn(disk_, maildir);
  if (is_linked) {
    return is_flushed_later || sys::FlushFolder(maildir + "/new") ? S_OK : HRESULT_FROM_WIN32(sys::LastError());
  }
  const HRESULT placed = is_flushed_later ? mail.TakePlaceUnflushed(path) : mail.TakePlace(path, true);
  if (SUCCEEDED(placed)) last_copy_ = path;
  return placed;
}

// It fails on another disk, and when a reader has moved the last copy. What has the name already is this mail, but may
// be what a power failure has left of an earlier attempt.
bool MailboxCopies::LinkTo(const std::string& path) const {
  if (last_copy_.empty()) return false;
  const auto links = [&] { return link(last_copy_.c_str(), path.c_str()) == 0; };
  return links() || (errno == EEXIST && (path == last_copy_ || (unlink(path.c_str()) == 0 && links())));
}

}  // namespace smtp
