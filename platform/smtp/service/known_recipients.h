// Which of our own addresses exist, as far as anybody can say: the mail server that has the mailboxes, or else whoever
// knows the users. Whoever has got mail through that server is known; about all others it is asked each time.
#pragma once

#include <functional>
#include <string>

#include "platform/smtp/seen_recipients.h"
#include "platform/smtp/service.h"
#include "platform/smtp/service/counts.h"
#include "platform/smtp/service/remote_server.h"

namespace smtp {

class KnownRecipients {
 public:
  KnownRecipients(RemoteServer& mail_server, const Callbacks& callbacks)
      : callbacks_(callbacks), mail_server_(mail_server) {}

  // Whether anybody has to be asked first; at once.
  bool MustAsk(const std::string& sender, const std::string& recipient, bool is_strangers) const;
  // What the client hears, unless the mail is taken. kNone: somebody would know, and has to be asked again later;
  // kAway: nobody knows. May take seconds. A stranger has a `party`; where nobody says who exists, its mail makes so
  // many mailboxes a day.
  Answer Ask(const std::string& sender, const std::string& recipient, const std::string& party);

  // Has a stranger's mail stored in a mailbox here, or says why it isn't.
  Answer Store(const std::string& recipient, const std::function<Answer()>& store) const;

  // The largest mail that they can get, in bytes, as far as the mail server has said.
  ULONGLONG LargestMail() const { return mail_server_.largest_mail(); }

  SeenRecipients& seen() { return seen_; }

 private:
  bool MayHaveMailbox(const std::string& recipient, const std::string& party);
  std::optional<bool> HasUser(const std::string& recipient) const;

  const Callbacks callbacks_;
  RemoteServer& mail_server_;
  SeenRecipients seen_;
  Counts new_mailboxes_{24 * 60 * 60 * 1000};  // of each party, and those that are counted, by their hashes
};

}  // namespace smtp
