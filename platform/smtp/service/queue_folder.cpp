#include "platform/smtp/service/queue_folder.h"

#include <unistd.h>

#include <fstream>
#include <set>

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

std::vector<std::string> Names(const std::string& folder, std::string_view pattern) {
  std::vector<std::string> names;
  const auto files = sys::FindFiles(folder, pattern);
  if (!files) throw std::runtime_error(text::Format("%s: %S", folder, sys::ErrorText(sys::LastError())));
  for (const sys::FoundFile& file : *files) {
    if (!file.is_folder) names.push_back(file.name);
  }
  return names;
}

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

std::vector<QueuedMail> QueueFolder::TakeStock(const Journal& journal, const Networks& own_networks) const {
  std::vector<std::pair<text::FileTime, QueuedMail>> mails;
  std::set<std::string> in_use;
  for (const std::string& name : Names(path_, std::string("*") + kMailExtension)) {
    if (name.starts_with('.')) continue;
    const std::string id = name.substr(0, name.size() - std::size(kMailExtension) + 1);
    try {
      RequireWholeMail(path_, id);
      const com::Ptr<Mail> mail = com::Make<Mail>(path_, id);
      in_use.insert({mail->record().content, id + kRecordExtension});
      mails.emplace_back(mail->Arrival(), mail->InQueue(own_networks));
    } catch (const _com_error& error) {
      PutAside(id);
      journal(text::Format("%s: cannot be read and lies in the folder \"%s\" of the queue: %S", id, kDamaged,
                           error.ErrorMessage()));
    }
  }
  // Files that were being written when a process ended, and those that belong to no mail.
  for (const std::string& name : Names(path_, "*")) {
    const bool is_ours = name.starts_with(".{") || name.ends_with(".eml") || name.ends_with(kRecordExtension);
    if (is_ours && !in_use.contains(name)) sys::DeleteFile(sys::JoinPath(path_, name));
  }
  std::ranges::sort(mails, {}, [](const auto& mail) { return std::tie(mail.first, mail.second.id); });
  std::vector<QueuedMail> sorted;
  for (auto& [time, mail] : mails) sorted.push_back(std::move(mail));
  return sorted;
}

void QueueFolder::PutAside(const std::string& id) const {
  const std::string damaged = sys::JoinPath(path_, kDamaged);
  bool is_moved = sys::MakeLastingFolder(damaged);
  // The first file goes last: without it the others would be removed.
  std::vector<std::string> names = Names(path_, id + ".*.eml");
  if (sys::FileExists(sys::JoinPath(path_, id + kRecordExtension))) names.push_back(id + kRecordExtension);
  names.push_back(id + kMailExtension);
  for (const std::string& name : names) {
    is_moved = is_moved && sys::MoveFile(sys::JoinPath(path_, name), sys::JoinPath(damaged, name), true);
  }
  if (!is_moved) throw std::runtime_error(text::Format("%s: %S", damaged, sys::ErrorText(sys::LastError())));
}

}  // namespace smtp
