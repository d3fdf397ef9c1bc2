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
  if (!mail_server_.exists()) return true;
  if (IsOddSender(sender) || (is_strangers && callbacks_.is_local(sender))) return true;
  return !(is_strangers ? seen_.IsOpenToAll(recipient) : seen_.Has(recipient));
}

Answer KnownRecipients::Ask(const std::string& sender, const std::string& recipient, const std::string& party) {
  Answer answer = mail_server_.exists() ? mail_server_.Ask(sender, recipient) : Answer{Answer::kAway, ""};
  // Where encryption or a login is wanted, that has nothing to do with the mail.
  if (answer.text.starts_with("530")) answer.kind = Answer::kAway;
  if (answer.kind != Answer::kNone && answer.kind != Answer::kAway) return answer;
  const std::optional<bool> is_known = HasUser(recipient);
  if (is_known) return *is_known ? Answer{Answer::kTaken, ""} : Answer{Answer::kRefused, kUnknown};
  if (mail_server_.exists() || party.empty() || MayHaveMailbox(recipient, party)) return answer;
  return {Answer::kLater, kTooManyMailboxes};
}

// Anybody can write to any number of names, and a disk has only so many files. Mail that waited here for a mailbox of
// tomorrow would keep out all others who send from the same address.
bool KnownRecipients::MayHaveMailbox(const std::string& recipient, const std::string& party) {
  const std::string folder = MailboxFolder(recipient);
  const std::string hash = std::to_string(std::hash<std::string>()(folder));  // for a name may be long
  if (sys::FolderExists(folder) || new_mailboxes_.Of(hash) > 0) return true;
  const LONGLONG made = new_mailboxes_.Of(party);
  if (made <= kMostNewMailboxes) new_mailboxes_.Add(party, 1);
  if (made < kMostNewMailboxes) return new_mailboxes_.Add(hash, 1), true;
  if (made == kMostNewMailboxes) {
    sys::ReplaceFile(RefusedMailboxesFile(), "");
    callbacks_.journal(party +
                       " has written to 100 new names today. For more it is told to come again later, for nobody says "
                       "which names exist: switch the recipient check on, with your users or a directory.");
  }
  return false;
}

// Whoever knows the users may have had no answer while the client waited.
Answer KnownRecipients::Store(const std::string& recipient, const std::function<Answer()>& store) const {
  if (!sys::FolderExists(MailboxFolder(recipient)) && HasUser(recipient) == false) return {Answer::kRefused, kUnknown};
  return store();
}

std::optional<bool> KnownRecipients::HasUser(const std::string& recipient) const {
  const sys::LongWait directory;
  return callbacks_.has_user ? callbacks_.has_user(recipient) : std::nullopt;
}

}  // namespace smtp
