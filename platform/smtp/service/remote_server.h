// Another mail server: the one for other places, or the one that has the mailboxes. It is asked whether it would take a
// mail, and it gets mail. What waits for it waits here, in the schedule, and the paces say when it is asked again.
//
// What it has against a mail says something about mails of the same sender at most, and never keeps another one from
// being tried. Only how many connections it bears concerns all, and whether it lets anybody begin.
#pragma once

#include <atomic>
#include <chrono>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "platform/smtp/client/dialogue.h"
#include "platform/smtp/events.h"
#include "platform/smtp/service/paces.h"
#include "platform/smtp/service/schedule.h"
#include "platform/system/machine.h"

namespace smtp {

struct OutgoingMail {
  std::string id;  // for the journal
  std::string sender;
  std::vector<std::string> recipients;  // at least one
  com::Ptr<IStream> text;
  std::string own_sender = {};  // as in its claim (turns.h)
  bool is_first_try = true;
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

  // What waits for it, each piece with a call of Transfer.
  Schedule& mails() { return mails_; }
  void Start(DWORD most_connections);
  void Look();  // once a second

  // One answer for each recipient; the mail goes there once, for all whom the server takes.
  struct Outcome {
    std::vector<Answer> answers;
    bool was_slow = false;                          // with one of them
    std::shared_ptr<const void> conversation = {};  // ends with this, and that may take a second
  };
  Outcome Transfer(const OutgoingMail& mail);
  // Why his mail waits: what the server has said last to one that has asked; nothing while it takes some.
  std::optional<std::string> Refusal(const std::string& own_sender) { return paces_.Refusal(own_sender); }

  // The uptime: about any mail, or of the own sender if there is one.
  ULONGLONG LastDecision(const std::string& own_sender) {
    return own_sender.empty() ? last_decision_.load() : paces_.LastTaken(own_sender);
  }

  // No question gets an answer any more. Transfers that still run at the deadline end then, and are to be repeated; so
  // is each later one.
  void Stop(std::chrono::steady_clock::time_point deadline) { end_ = deadline; }

 private:
  using Time = std::chrono::steady_clock::time_point;

  struct Conversation;

  bool MayWait(bool is_question) const;
  Outcome Converse(const OutgoingMail& mail, std::chrono::seconds patience);
  // From a mail or a question, by the uptime at which it began, and how many others were there beside it.
  void Learn(const OutgoingMail& mail, const std::vector<Answer>& answers, ULONGLONG start, DWORD others,
             const Dialogue& server);
  void NoteOpening();
  // Under the lock.
  void LearnOfSender(const OutgoingMail& mail, const std::vector<Answer>& answers, ULONGLONG start, bool has_too_many);
  void NoteTrouble(const std::string& reason);
  void TellTrouble(ULONGLONG now, size_t mails);
  void NoteDecision(bool is_hint);
  void NoteAbsence(const std::string& reason);

  const std::string name_;
  const std::string url_;
  const Journal journal_;
  std::atomic<Time> end_ = Time::max();  // of the last transfer
  std::atomic<ULONGLONG> largest_mail_ = Dialogue::kAnySize;
  std::atomic<DWORD> conversations_ = 0;      // with those that it hasn't let begin yet
  std::atomic<DWORD> connections_ = 0;        // on which the server has let us begin
  std::timed_mutex next_question_;            // held by the one that gets the next place
  std::atomic<DWORD> waiting_questions_ = 0;  // 1 as long as it has none
  std::atomic<ULONGLONG> last_decision_ = 0;
  std::atomic<DWORD> decisions_ = 0;
  std::mutex lock_;  // guards all below but the last two; moments are uptimes
  DWORD most_places_ = Schedule::kMostConnections;
  DWORD places_ = most_places_;  // as many connections as it bears
  ULONGLONG next_place_ = 0;
  DWORD failures_ = 0;                    // to begin, in a row, without any other connection
  std::optional<ULONGLONG> last_answer_;  // to anybody
  std::optional<Answer> absence_;         // as long as it answers nobody, or nobody knows whether it does
  ULONGLONG next_try_ = 0;                // of a question meanwhile
  std::string trouble_;                   // why it has taken no mail since it took the last one; or empty
  ULONGLONG trouble_start_ = 0;
  std::string told_trouble_;
  size_t told_mails_ = 0;
  ULONGLONG last_telling_ = 0;
  Paces paces_;
  Schedule mails_;
};

}  // namespace smtp
