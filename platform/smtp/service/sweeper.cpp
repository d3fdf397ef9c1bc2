#include "platform/smtp/service/sweeper.h"

#include <ctime>
#include <filesystem>

#include "platform/smtp/mailbox.h"
#include "platform/smtp/maildir.h"
#include "platform/smtp/pickup.h"
#include "platform/smtp/service/mail_files.h"
#include "platform/system/clock.h"
#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"

namespace smtp {
namespace {

constexpr DWORD kPeriod = 6 * 60 * 60 * 1000;
constexpr DWORD kBadMailPeriod = 10 * 60 * 1000;  // strangers can cause any amount of it
constexpr time_t kDay = 24 * 60 * 60;
constexpr time_t kDaysOfBadMail = 30;
constexpr ULONGLONG kMostBadMail = 1024 * 1024 * 1024;  // bytes; of more, the newest stays
constexpr char kUnfinished[] = ".{*}";                  // as sys::Successor names them

std::vector<sys::FoundFile> Find(const std::string& folder, std::string_view pattern) {
  return sys::FindFiles(folder, pattern).value_or(std::vector<sys::FoundFile>());
}

// By the clock that dates the files.
bool IsOld(const sys::FoundFile& file, time_t days = 1) {
  return file.written < sys::FileTimeOf(std::time(nullptr) - days * kDay, 0);
}

void SweepFolder(const std::string& folder) {
  for (const sys::FoundFile& file : Find(folder, kUnfinished)) {
    if (!file.is_folder && IsOld(file)) sys::DeleteFile(sys::JoinPath(folder, file.name));
  }
}

// Files and folders that only their makers know; those with plain names are used again.
void SweepTemporaryFiles() {
  for (const sys::FoundFile& file : Find(sys::TempFolder(), "*{*}*")) {
    std::error_code stays;
    if (IsOld(file)) std::filesystem::remove_all(sys::JoinPath(sys::TempFolder(), file.name), stays);
  }
}

void SweepBadMail() {
  std::vector<sys::FoundFile> mails = Find(BadMailFolder(), "*.eml");
  std::ranges::sort(mails, std::greater(), &sys::FoundFile::written);
  ULONGLONG size = 0;
  for (const sys::FoundFile& mail : mails) {
    size += std::max(mail.size, kLeastRoom);
    if (size > kMostBadMail || IsOld(mail, kDaysOfBadMail)) sys::DeleteFile(sys::JoinPath(BadMailFolder(), mail.name));
  }
}

}  // namespace

Sweeper::Sweeper(std::vector<std::string> other_folders) : folders_(std::move(other_folders)) {
  folders_.push_back(PickupFolder());
  folders_.push_back(BadMailFolder());
  timers_.emplace().Add([this] { Sweep(); }, 0, kPeriod);
  timers_->Add(SweepBadMail, 0, kBadMailPeriod);
}

Sweeper::~Sweeper() {
  is_stopping_ = true;
  timers_.reset();
}

void Sweeper::Sweep() const {
  SweepTemporaryFiles();
  for (const std::string& folder : folders_) SweepFolder(folder);
  SweepMailboxes(AllMailboxesFolder());
}

// In a Maildir only the folders with a dot are Maildirs again; the others hold its mail.
void Sweeper::SweepMailboxes(const std::string& folder) const {
  const bool is_maildir = folder != AllMailboxesFolder() && sys::FolderExists(folder + "/tmp");
  if (is_maildir) SweepFolder(folder + "/tmp");
  for (const sys::FoundFile& file : Find(folder, is_maildir ? ".*" : "*")) {
    if (!file.is_folder || file.is_link || is_stopping_) continue;
    if (is_maildir) RenameForReaders(folder, file.name);
    SweepMailboxes(sys::JoinPath(folder, file.name));
  }
}

}  // namespace smtp
