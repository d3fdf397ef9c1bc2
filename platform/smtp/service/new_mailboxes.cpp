/*
 * Lets mail make a limited number of new mailboxes a day, and tells the administrator at most once
 * an hour when it turns some away.
 */
#include "platform/smtp/service/new_mailboxes.h"

#include "platform/smtp/mailbox.h"
#include "platform/system/file.h"

namespace smtp {
namespace {

constexpr size_t kMost = 100;                  // of a day
constexpr ULONGLONG kPeriod = 60 * 60 * 1000;  // from one telling to the next

}  // namespace

bool NewMailboxes::MayHave(const std::string& address) {
  const std::string folder = MailboxFolder(address);
  if (sys::FolderExists(folder) || new_ones_.IsAmongFirst(kMost, folder)) return true;
  const ULONGLONG now = sys::Uptime();
  // Of several threads that find the telling due, only the one whose exchange succeeds moves the
  // time on and tells; the rest just refuse.
  if (ULONGLONG due = next_telling_; now >= due && next_telling_.compare_exchange_strong(due, now + kPeriod)) {
    sys::ReplaceFile(RefusedMailboxesFile(), "");
    journal_(
        "Strangers have written to 100 new names within a day. More of them get no mailbox before tomorrow, for nobody "
        "says which names exist: switch the recipient check on, with your users or a directory.");
  }
  return false;
}

}  // namespace smtp
