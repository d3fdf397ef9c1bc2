#include "platform/smtp/service/known_recipients.h"

#include "platform/smtp/mailbox.h"
#include "platform/system/file.h"
#include "platform/text/address.h"
#include "platform/text/compare.h"

namespace smtp {
namespace {

constexpr size_t kMostNewMailboxes = 100;             // of a day
constexpr ULONGLONG kTellingPeriod = 60 * 60 * 1000;  // when there are more

// Whether a server may refuse the sender for how his address is written, as many do with ann@123 or -ann@example.com.
bool IsOddSender(const std::string& sender) {
  if (sender.empty()) return false;
  const text::Address address(sender);
  const std::string domain = address.domain().utf8();
  return !address.IsMailbox() || sender.starts_with('-') || !text::IsLetter(domain[domain.rfind('.') + 1]);
}

}  // namespace

// Many servers have rules for odd senders, and for own ones who come from outside.
bool KnownRecipients::MustAsk(const std::string& sender, const std::string& recipient, bool is_strangers) const {
  if (callbacks_.is_for_handler(recipient) || callbacks_.is_list(recipient)) return false;
  if (!mail_server_.exists()) return is_strangers || callbacks_.has_user;
  if (IsOddSender(sender) || (is_strangers && callbacks_.is_local(sender))) return true;
  return !(is_strangers ? seen_.IsOpenToAll(recipient) : seen_.Has(recipient));
}

Answer KnownRecipients::Ask(const std::string& sender, const std::string& recipient, bool is_strangers) {
  Answer answer = mail_server_.exists() ? mail_server_.Ask(sender, recipient) : Answer{Answer::kAway, ""};
  // Where encryption or a login is wanted, that has nothing to do with the mail.
  if (answer.text.starts_with("530")) answer.kind = Answer::kAway;
  if (answer.kind != Answer::kNone && answer.kind != Answer::kAway) return answer;
  const std::optional<bool> is_known = callbacks_.has_user ? callbacks_.has_user(recipient) : std::nullopt;
  if (is_known == true) return {Answer::kTaken, ""};
  if (is_known == false) return {Answer::kRefused, "550 5.1.1 The address is unknown here"};
  if (mail_server_.exists() || !is_strangers || MayHaveMailbox(recipient)) return answer;
  return {Answer::kLater, "451 4.2.1 There are too many new mailboxes today, try again later"};
}

// Whether he has one, or is among those who may get one today. Where nobody says who exists anybody can write to any
// number of names, and a disk has only so many files.
bool KnownRecipients::MayHaveMailbox(const std::string& recipient) {
  const std::string folder = MailboxFolder(recipient);
  if (sys::FolderExists(folder) || new_mailboxes_.IsAmongFirst(kMostNewMailboxes, folder)) return true;
  const ULONGLONG now = sys::Uptime();
  if (ULONGLONG due = next_telling_; now >= due && next_telling_.compare_exchange_strong(due, now + kTellingPeriod)) {
    sys::ReplaceFile(RefusedMailboxesFile(), "");
    callbacks_.journal(
        "Strangers have written to 100 new names within a day. More of them get no mailbox before tomorrow, for nobody "
        "says which names exist: switch the recipient check on, with your users or a directory.");
  }
  return false;
}

}  // namespace smtp
