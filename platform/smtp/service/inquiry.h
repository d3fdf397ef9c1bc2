// Asks the mail server that has the mailboxes whether it would take a mail for a recipient. The connections stay open.
#pragma once

#include <atomic>
#include <limits>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "platform/smtp/events.h"
#include "platform/smtp/service/places.h"
#include "platform/smtp/service/reply.h"
#include "platform/system/machine.h"
#include "platform/system/threads.h"

namespace smtp {

// Whether a server may refuse the sender for how his address is written, as many do with ann@123 or -ann@example.com.
bool IsOddSender(const std::string& sender);

class Inquiry {
 public:
  static constexpr ULONGLONG kAnySize = std::numeric_limits<ULONGLONG>::max();

  // The address is one that a NextHop takes. The journal tells when the server cannot be asked.
  Inquiry(std::string url, Journal journal, const std::string& own_name = sys::FullyQualifiedName());
  ~Inquiry();

  // What it would say if the mail came now: kTaken, kRefused, or one of the others when that isn't known. Nothing when
  // it is busy with others' questions. From any thread, and within seconds. A server that cannot be reached is left
  // alone for half a minute. `party` (networks.h) is the stranger for whom it is asked, if it is one.
  std::optional<Answer> Ask(const std::string& sender, const std::string& recipient, const std::string& party = "");

  // The largest mail that it takes, in bytes, as far as it has said.
  ULONGLONG largest_mail() const { return largest_mail_; }

  // Each question that waits, and each later one, gets no answer.
  void Stop() { is_stopped_ = true; }

 private:
  class Connection;

  void EndIdleConnections();
  bool MayTry();
  std::optional<Answer> AskNow(const std::string& sender, const std::string& recipient);
  std::unique_ptr<Connection> TakeIdleConnection();
  std::unique_ptr<Connection> Connect();
  void Keep(std::unique_ptr<Connection> connection);

  const std::string url_;
  const Journal journal_;
  std::atomic<bool> is_stopped_ = false;
  std::atomic<ULONGLONG> largest_mail_ = kAnySize;
  // Of one connection. Many servers slow down whoever is refused more often, and some sooner than others.
  std::atomic<DWORD> most_refusals_ = 8;
  Places places_;
  std::mutex lock_;  // guards the next three
  std::vector<std::unique_ptr<Connection>> idle_;
  std::optional<DWORD> last_answer_;
  std::optional<DWORD> failure_;  // when it could not be reached, since it last has answered
  sys::TimerQueue timers_;        // needs the others
};

}  // namespace smtp
