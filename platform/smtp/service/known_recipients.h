// Which of our own addresses exist, as far as anybody can say: the mail server that has the mailboxes, or else whoever
// knows the users. What was said is remembered for a while.
#pragma once

#include <mutex>
#include <optional>
#include <string>
#include <unordered_set>

#include "platform/smtp/service.h"
#include "platform/smtp/service/inquiry.h"

namespace smtp {

// Each name for the given time, or up to twice as long, unless there are too many.
class RecentNames {
 public:
  explicit RecentNames(DWORD milliseconds) : period_(milliseconds) {}

  bool Has(const std::string& name);
  void Add(const std::string& name);

 private:
  static constexpr size_t kMost = 10'000;

  void ForgetOld();

  const DWORD period_;
  DWORD start_ = 0;
  std::unordered_set<std::string> names_, older_;
};

class KnownRecipients {
 public:
  KnownRecipients(const ServiceSettings& settings, HasUser has_user, Journal journal);

  struct Verdict {
    std::string refusal = {};  // the answer for the client; empty when he may write to the recipient
    bool is_answered = true;   // by anybody
  };
  // At once, from memory; nothing when somebody has to be asked.
  std::optional<Verdict> Recall(const std::string& sender, const std::string& recipient);
  // May take seconds. `stranger` is the party (networks.h) of a client that is one; it comes again later when the mail
  // server is busy with others' questions.
  Verdict Ask(const std::string& sender, const std::string& recipient, const std::string& stranger);

  // The largest mail that they can get, in bytes, as far as the mail server has said.
  ULONGLONG LargestMail() const { return mail_server_ ? mail_server_->largest_mail() : Inquiry::kAnySize; }

  void Stop();  // nobody is asked any more

 private:
  Verdict Remember(const std::string& recipient, bool is_known);

  std::optional<Inquiry> mail_server_;
  const HasUser has_user_;
  std::mutex lock_;  // guards the memory
  RecentNames known_{10 * 60 * 1000};
  RecentNames unknown_{60 * 1000};  // a new user waits for his first mail
};

}  // namespace smtp
