// Which of our own addresses exist, as far as anybody can say: the mail server that has the mailboxes, or else whoever
// knows the users. Whoever has got mail through that server is known; about all others it is asked each time.
#pragma once

#include <atomic>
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
  // kAway: nobody knows. May take seconds.
  Answer Ask(const std::string& sender, const std::string& recipient, bool is_strangers);

  // The largest mail that they can get, in bytes, as far as the mail server has said.
  ULONGLONG LargestMail() const { return mail_server_.largest_mail(); }

  SeenRecipients& seen() { return seen_; }

 private:
  bool MayHaveMailbox(const std::string& recipient);

  const Callbacks callbacks_;
  RemoteServer& mail_server_;
  SeenRecipients seen_;
  Counts new_mailboxes_{24 * 60 * 60 * 1000};  // that strangers' mail has made, or will
  std::atomic<ULONGLONG> next_telling_ = 0;    // of them: the uptime
};

}  // namespace smtp
