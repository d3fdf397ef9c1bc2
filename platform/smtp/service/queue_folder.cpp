#include "platform/smtp/service/queue_folder.h"

#include <unistd.h>

#include <fstream>
#include <map>

#include "platform/com/error.h"
#include "platform/smtp/service/mail_files.h"
#include "platform/system/path.h"
#include "platform/system/successor.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

namespace smtp {
namespace {

constexpr char kLockFile[] = "lock";
constexpr char kDamaged[] = "damaged";

}  // namespace

QueueFolder::QueueFolder(std::string path) : path_(std::move(path)) {
  const std::string file = sys::JoinPath(path_, kLockFile);
  const bool is_locked =
      sys::MakeLastingFolder(path_) &&
      lock_.Open(file, {.disposition = sys::Disposition::kOpenAlways, .write = true, .share = false});
  if (!is_locked) {
    const DWORD error = sys::LastError();
    std::string holder;
    std::ifstream(file) >> holder;
    throw std::runtime_error(error == ERROR_SHARING_VIOLATION
                                 ? text::Format("Process %s works in the queue %s already.", holder, path_)
                                 : text::Format("The queue %s cannot be used: %S", path_, sys::ErrorText(error)));
  }
  lock_.SetSize(0);
  lock_.Write(std::to_string(getpid()));
}

std::vector<FoundMail> QueueFolder::FindMails() const {
  const auto files = sys::FindFiles(path_, "*");
  if (!files) throw std::runtime_error(text::Format("%s: %S", path_, sys::ErrorText(sys::LastError())));
  std::map<std::string, FoundMail> by_id;
  for (const sys::FoundFile& file : *files) {
    if (file.is_folder) continue;
    const std::string id = file.name.substr(0, file.name.find('.'));  // none in files that were being written
    if (!id.empty() && file.name == id + kMailExtension) {
      by_id[id].id = id;
      by_id[id].written = file.written;
    } else if (file.name.starts_with(".{") || file.name.ends_with(".eml") || file.name.ends_with(kRecordExtension)) {
      by_id[id].other_files.push_back(file.name);
    }
  }
  std::vector<FoundMail> mails;
  for (auto& [id, mail] : by_id) {
    if (!mail.id.empty()) {
      mails.push_back(std::move(mail));
    } else {
      for (const std::string& name : mail.other_files) sys::DeleteFile(sys::JoinPath(path_, name));
    }
  }
  std::ranges::sort(mails, {}, [](const FoundMail& mail) { return std::tie(mail.written, mail.id); });
  return mails;
}

std::optional<QueuedMail> QueueFolder::Take(const FoundMail& found, const Journal& journal,
                                            const Networks& own_networks) const {
  try {
    const com::Ptr<Mail> mail = com::Make<Mail>(path_, found.id);
    for (const std::string& name : found.other_files) {
      const bool is_in_use = name == mail->record().content || name == found.id + kRecordExtension;
      if (!is_in_use) sys::DeleteFile(sys::JoinPath(path_, name));
    }
    return mail->InQueue(own_networks);
  } catch (const _com_error& error) {
    if (error.Error() != HRESULT_FROM_WIN32(ERROR_READ_FAULT)) throw;  // it is closed to this account, for instance
    const bool is_moved = PutAside(found);
    journal(text::Format("%s: cannot be read and %s the folder \"%s\" of the queue: %S", found.id,
                         is_moved ? "lies in" : "cannot be moved into", kDamaged, error.ErrorMessage()));
    return std::nullopt;
  }
}

// The first file goes last: without it the others would be removed.
bool QueueFolder::PutAside(const FoundMail& mail) const {
  const std::string damaged = sys::JoinPath(path_, kDamaged);
  bool is_moved = sys::MakeLastingFolder(damaged);
  std::vector<std::string> names = mail.other_files;
  names.push_back(mail.id + kMailExtension);
  for (const std::string& name : names) {
    is_moved = is_moved && sys::MoveFile(sys::JoinPath(path_, name), sys::JoinPath(damaged, name), true);
  }
  return is_moved;
}

}  // namespace smtp
