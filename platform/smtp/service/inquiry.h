// Asks the mail server that has the mailboxes whether it would take a mail. Questions share connections, but for some
// seconds only: a session doesn't see the users who were entered since it began.
#pragma once

#include <atomic>
#include <limits>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "platform/smtp/events.h"
#include "platform/smtp/service/reply.h"
#include "platform/system/machine.h"
#include "platform/system/threads.h"

namespace smtp {

class Inquiry {
 public:
  static constexpr ULONGLONG kAnySize = std::numeric_limits<ULONGLONG>::max();

  // The address is one that a NextHop takes. The journal tells when the server cannot be asked.
  Inquiry(std::string url, Journal journal, const std::string& own_name = sys::FullyQualifiedName());
  ~Inquiry();

  // What it says about a mail from and to these: kTaken, kRefused or kLater. kNone: it doesn't answer this question, as
  // it does others; kAway: it answers nobody. From any thread, and within seconds. A server that is away is left alone
  // for half a minute.
  Answer Ask(const std::string& sender, const std::string& recipient);

  // The largest mail that it takes, in bytes, as far as it has said.
  ULONGLONG largest_mail() const { return largest_mail_; }

  // Each question that waits, and each later one, gets no answer.
  void Stop() { is_stopped_ = true; }

 private:
  class Connection;

  bool MayTry();
  Answer AskNow(const std::string& sender, const std::string& recipient);
  std::unique_ptr<Connection> TakeIdleConnection();
  void Keep(std::unique_ptr<Connection> connection);
  Answer NoteFailure(const std::string& failure, bool was_reached);
  void EndOldConnections();

  const std::string url_;
  const Journal journal_;
  std::atomic<bool> is_stopped_ = false;
  std::atomic<ULONGLONG> largest_mail_ = kAnySize;
  std::mutex lock_;  // guards the next four
  std::vector<std::unique_ptr<Connection>> idle_;
  std::optional<ULONGLONG> last_answer_;  // the uptime
  bool is_away_ = false;
  ULONGLONG next_try_ = 0;  // while it is away
  sys::TimerQueue timers_;  // needs the others
};

}  // namespace smtp
