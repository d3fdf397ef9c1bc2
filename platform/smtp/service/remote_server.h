// Another mail server: the one for other places, or the one that has the mailboxes. It is asked whether it would take a
// mail, and it gets mail. What waits for it waits here, and goes as fast as it is taken (appetite.h).
#pragma once

#include <atomic>
#include <chrono>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "platform/smtp/client/dialogue.h"
#include "platform/smtp/events.h"
#include "platform/smtp/service/appetite.h"
#include "platform/smtp/service/schedule.h"
#include "platform/system/machine.h"

namespace smtp {

struct OutgoingMail {
  std::string id;  // for the journal
  std::string sender;
  std::vector<std::string> recipients;  // at least one
  com::Ptr<IStream> text;
  bool is_own = true;   // an own user has sent it
  bool is_odd = false;  // the server has put it off before while it took others
};

class RemoteServer {
 public:
  static constexpr DWORD kNotableSilence = 30'000;  // milliseconds

  // smtp://host:port or smtps://...; empty for none. Throws as RequireServer for anything else. `name` is what
  // people call it, as in "next hop". The journal hears when it is away, and of transfers that it keeps waiting. The
  // server is greeted as `own_name`, unless the address has another name for its path.
  RemoteServer(std::string name, std::string url, Journal journal,
               const std::string& own_name = sys::FullyQualifiedName());

  bool exists() const { return !url_.empty(); }

  // What it says about a mail from and to these: kTaken, kRefused or kLater. kNone: it doesn't answer this question, as
  // it does others; kAway: it answers nobody. From any thread, and within seconds. Each question has a connection of
  // its own, for a session doesn't see the users who were entered since it began.
  Answer Ask(const std::string& sender, const std::string& recipient);

  // The largest mail that it takes, in bytes, as far as it has said.
  ULONGLONG largest_mail() const { return largest_mail_; }

  // What waits for it, each piece with a call of Transfer. Those for a later moment go as soon as it takes mail again.
  Schedule& mails() { return mails_; }
  void Start(DWORD most_connections);
  void Look();  // once a second

  // One answer for each recipient; the mail goes there once, for all whom the server takes.
  std::vector<Answer> Transfer(const OutgoingMail& mail);

  ULONGLONG last_decision() const { return last_decision_; }  // about any mail: the uptime

  // No question gets an answer any more. Transfers that still run at the deadline end then, and are to be repeated; so
  // is each later one.
  void Stop(std::chrono::steady_clock::time_point deadline) { end_ = deadline; }

 private:
  using Time = std::chrono::steady_clock::time_point;

  std::optional<Answer> WhyNotTry(bool is_question);
  ULONGLONG Pause(ULONGLONG now) const;
  bool WantsToSeeEach(ULONGLONG now) const;
  void SetLimits(ULONGLONG now);
  void Learn(const OutgoingMail& mail, DWORD decisions_before, std::vector<Answer>* answers);
  void NoteAnswer();
  void NoteFailure(const std::string& reason);
  bool MayWaitFor(const OutgoingMail& mail) const;
  std::vector<Answer> Converse(const OutgoingMail& mail, std::chrono::seconds patience);

  const std::string name_;
  const std::string url_;
  const Journal journal_;
  std::atomic<Time> end_ = Time::max();  // of the last transfer
  std::atomic<ULONGLONG> largest_mail_ = Dialogue::kAnySize;
  std::atomic<bool> refuses_login_ = false;  // or has not let anybody log in yet
  std::atomic<DWORD> connections_ = 0;
  std::timed_mutex next_question_;            // held by the one that gets the next place
  std::atomic<DWORD> waiting_questions_ = 0;  // as long as it has none
  std::atomic<ULONGLONG> last_decision_ = 0;
  std::atomic<DWORD> decisions_ = 0;
  std::mutex lock_;                       // guards all below
  std::optional<ULONGLONG> last_answer_;  // to anybody: the uptime
  std::optional<Answer> absence_;         // as long as it answers nobody, or nobody knows whether it does
  ULONGLONG next_greeting_ = 0;           // then: the uptime
  Appetite appetite_{Schedule::kMostConnections};
  std::optional<Answer> trouble_;  // as long as it is closed
  ULONGLONG next_try_ = 0;         // then: the uptime
  std::string told_trouble_;
  ULONGLONG last_telling_ = 0;  // the uptime
  Schedule mails_;
};

}  // namespace smtp
