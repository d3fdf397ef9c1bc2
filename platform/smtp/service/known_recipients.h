// Which of our own addresses exist, as far as anybody can say: the mail server that has the mailboxes, or else whoever
// knows the users. Whoever has got mail through that server is known; about all others it is asked each time.
#pragma once

#include <optional>
#include <string>

#include "platform/smtp/seen_recipients.h"
#include "platform/smtp/service.h"
#include "platform/smtp/service/inquiry.h"
#include "platform/smtp/service/new_mailboxes.h"

namespace smtp {

class KnownRecipients {
 public:
  KnownRecipients(const ServiceSettings& settings, const Callbacks& callbacks);

  // Whether anybody has to be asked first; at once.
  bool MustAsk(const std::string& sender, const std::string& recipient, bool is_strangers) const;
  // What the client hears, unless the mail is taken. kNone: somebody would know, and has to be asked again later;
  // kAway: nobody knows. May take seconds.
  Answer Ask(const std::string& sender, const std::string& recipient, bool is_strangers);

  // The largest mail that they can get, in bytes, as far as the mail server has said.
  ULONGLONG LargestMail() const { return mail_server_ ? mail_server_->largest_mail() : Inquiry::kAnySize; }

  SeenRecipients& seen() { return seen_; }

  void Stop();  // nobody is asked any more

 private:
  const Callbacks callbacks_;
  SeenRecipients seen_;
  NewMailboxes new_mailboxes_;
  std::optional<Inquiry> mail_server_;
};

}  // namespace smtp
