#include "platform/smtp/service/known_recipients.h"

#include "platform/smtp/mailbox.h"
#include "platform/system/file.h"
#include "platform/system/long_wait.h"
#include "platform/text/address.h"
#include "platform/text/compare.h"

namespace smtp {
namespace {

constexpr LONGLONG kMostNewMailboxes = 100;  // of a day
constexpr char kUnknown[] = "550 5.1.1 The address is unknown here";
constexpr char kTooManyMailboxes[] = "451 4.2.1 There are too many new mailboxes today";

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
  if (!mail_server_.exists()) return bool(callbacks_.has_user);
  if (IsOddSender(sender) || (is_strangers && callbacks_.is_local(sender))) return true;
  return !(is_strangers ? seen_.IsOpenToAll(recipient) : seen_.Has(recipient));
}

Answer KnownRecipients::Ask(const std::string& sender, const std::string& recipient) {
  Answer answer = mail_server_.exists() ? mail_server_.Ask(sender, recipient) : Answer{Answer::kAway, ""};
  // Where encryption or a login is wanted, that has nothing to do with the mail.
  if (answer.text.starts_with("530")) answer.kind = Answer::kAway;
  if (answer.kind != Answer::kNone && answer.kind != Answer::kAway) return answer;
  const std::optional<bool> is_known = HasUser(recipient);
  if (!is_known) return answer;
  return *is_known ? Answer{Answer::kTaken, ""} : Answer{Answer::kRefused, kUnknown};
}

// Anybody can write to any number of names, and a disk has only so many files.
Answer KnownRecipients::Store(const std::string& recipient, const std::string& party, bool was_asked,
                              const std::function<Answer()>& store) {
  const bool has_mailbox = sys::FolderExists(MailboxFolder(recipient));
  const std::optional<bool> is_known = has_mailbox && was_asked ? true : HasUser(recipient);
  if (is_known == false) return {Answer::kRefused, kUnknown};
  if (has_mailbox || is_known) return store();
  const LONGLONG made = new_mailboxes_.Of(party);
  if (made <= kMostNewMailboxes) new_mailboxes_.Add(party, 1);
  if (made < kMostNewMailboxes) {
    const Answer answer = store();
    if (answer.kind != Answer::kTaken) new_mailboxes_.Add(party, -1);
    return answer;
  }
  if (made == kMostNewMailboxes) {
    sys::ReplaceFile(RefusedMailboxesFile(), "");
    callbacks_.journal(
        "The mail of " + party +
        " has made 100 new mailboxes today. What it brings for more of them waits, for nobody says which "
        "names exist: switch the recipient check on, with your users or a directory.");
  }
  return {Answer::kLater, kTooManyMailboxes};
}

std::optional<bool> KnownRecipients::HasUser(const std::string& recipient) const {
  const sys::LongWait directory;
  return callbacks_.has_user ? callbacks_.has_user(recipient) : std::nullopt;
}

}  // namespace smtp
