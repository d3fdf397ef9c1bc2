#include "platform/smtp/service/known_recipients.h"

#include "platform/text/address.h"
#include "platform/text/compare.h"

namespace smtp {
namespace {

// Whether a server may refuse the sender for how his address is written, as many do with ann@123 or -ann@example.com.
bool IsOddSender(const std::string& sender) {
  if (sender.empty()) return false;
  const text::Address address(sender);
  const std::string domain = address.domain().utf8();
  return !address.IsMailbox() || sender.starts_with('-') || !text::IsLetter(domain[domain.rfind('.') + 1]);
}

}  // namespace

KnownRecipients::KnownRecipients(const ServiceSettings& settings, const Callbacks& callbacks)
    : callbacks_(callbacks), new_mailboxes_(callbacks.journal) {
  if (!settings.mail_server.empty()) mail_server_.emplace(settings.mail_server, callbacks.journal);
}

// Many servers have rules for odd senders, and for own ones who come from outside.
bool KnownRecipients::MustAsk(const std::string& sender, const std::string& recipient, bool is_strangers) const {
  if (callbacks_.is_for_handler(recipient) || callbacks_.is_list(recipient)) return false;
  if (!mail_server_) return is_strangers || callbacks_.has_user;
  if (IsOddSender(sender) || (is_strangers && callbacks_.is_local(sender))) return true;
  return !(is_strangers ? seen_.IsOpenToAll(recipient) : seen_.Has(recipient));
}

Answer KnownRecipients::Ask(const std::string& sender, const std::string& recipient, bool is_strangers) {
  Answer answer = mail_server_ ? mail_server_->Ask(sender, recipient) : Answer{Answer::kAway, ""};
  // Where encryption or a login is wanted, that has nothing to do with the mail.
  if (answer.text.starts_with("530")) answer.kind = Answer::kAway;
  if (answer.kind != Answer::kNone && answer.kind != Answer::kAway) return answer;
  const std::optional<bool> is_known = callbacks_.has_user ? callbacks_.has_user(recipient) : std::nullopt;
  if (is_known == true) return {Answer::kTaken, ""};
  if (is_known == false) return {Answer::kRefused, "550 5.1.1 The address is unknown here"};
  if (mail_server_ || !is_strangers || new_mailboxes_.MayHave(recipient)) return answer;
  return {Answer::kLater, "451 4.2.1 There are too many new mailboxes today, try again later"};
}

void KnownRecipients::Stop() {
  if (mail_server_) mail_server_->Stop();
}

}  // namespace smtp
