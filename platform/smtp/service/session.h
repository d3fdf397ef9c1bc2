// The server's side of an SMTP conversation, without its connection: input goes in, answers come out.
#pragma once

#include <atomic>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "platform/smtp/data_reader.h"
#include "platform/smtp/service.h"
#include "platform/smtp/service/known_recipients.h"
#include "platform/smtp/service/networks.h"
#include "platform/smtp/service/new_mail.h"
#include "platform/smtp/service/parties.h"
#include "platform/smtp/service/turns.h"
#include "platform/system/machine.h"

namespace smtp {

// What all sessions of a service share.
struct SessionRules {
  std::string folder;  // of the queue
  EventHandlers handlers;
  Callbacks callbacks;
  Parties& parties;
  KnownRecipients& known_recipients;
  Journal tell_refusal;  // for lines of which a client can cause any number
  bool has_next_hop;
  DWORD largest_message;
  Accept accept;
  std::string own_name = sys::FullyQualifiedName();  // with which clients are greeted
};

struct Client {
  std::optional<std::string> address = {};  // none without a network between
  bool may_relay = false;                   // send mail to other places
  // With whom it shares what nobody may have all of.
  std::string host = HostOf(address.value_or(""));
  std::string party = PartyOf(address.value_or(""));
  std::string side = address ? "the network" : "submit.sock";

  std::string Name() const { return address.value_or(side); }
  Claim OwnClaim() const { return {party, may_relay ? Standing::kOwn : Standing::kStranger}; }  // to a turn
};

class Session {
 public:
  enum class Next {
    kInput,  // all was taken
    kWork,   // Work has to run before anything else: it stores a piece of a text, or asks others for a recipient
    kClose,  // once the output is sent
  };

  Session(const SessionRules& rules, Client client)
      : rules_(rules),
        client_(std::move(client)),
        hands_on_(client_.address && rules.callbacks.hands_on(*client_.address)),
        is_from_outside_(!client_.may_relay && !hands_on_) {}
  ~Session() { TakeRoom(0); }

  const Client& client() const { return client_; }
  std::string Greeting() const;
  bool is_in_text() const { return state_ == kText; }
  bool is_between_mails() const { return state_ == kReady; }
  bool was_refused() const { return was_refused_; }  // a recipient, in any of its mails
  // Takes from the front of the input and appends answers to the output.
  Next Take(std::string_view* input, std::string* output);
  // Files, events, flushes and questions to others: it may take long and is not for a thread that serves others.
  // False when the client has to wait for the output: he may be guessing names.
  bool Work(std::string* output);
  // In place of Work, for a recipient: the client waits no longer.
  void GiveUp(std::string* output);

 private:
  enum State { kStart = 1, kReady = 2, kSender = 4, kRecipients = 8, kText = 16, kEnd = 32 };
  struct Command;

  std::string Execute(std::string line);
  std::string Hello(std::string_view name);
  std::string ExtendedHello(std::string_view name);
  std::string Mail(std::string_view argument);
  std::string Recipient(std::string_view argument);
  std::string Data(std::string_view argument);
  std::string Reset(std::string_view argument);
  std::string Quit(std::string_view argument);

  std::string Way() const;  // of the mail, for the journal
  std::string TurnAway(const std::string& answer, const std::vector<std::string>& recipients) const;
  std::string RefusalOf(const std::string& recipient) const;
  bool MustAsk(const std::string& recipient) const;
  std::string TakeRecipient(const std::string& recipient);
  std::string RefuseRecipient(const std::string& recipient, const std::string& answer);
  std::string AnswerFor(const std::string& recipient, const Answer& answer);
  ULONGLONG LargestMail() const;
  bool HasRoomFor(ULONGLONG size) const;
  void TakeRoom(LONGLONG size) { rules_.parties.room.Add(client_.party, size - std::exchange(room_, size)); }
  void Store(std::string_view text);
  std::string Finish();
  std::string Judge(smtp::Mail* mail) const;

  const SessionRules& rules_;
  const Client client_;
  const bool hands_on_;                // what others have sent
  const bool is_from_outside_;         // what others do through a server in front must not count against it
  std::atomic<State> state_ = kStart;  // asked for during Work, too
  std::string line_;                   // a command that is not complete
  std::string hello_;
  bool is_extended_ = false;
  bool was_refused_ = false;

  Origin origin_;
  std::vector<std::string> refused_;  // recipients
  size_t size_of_names_ = 0;          // of all recipients
  std::string asked_;                 // the recipient for whose sake others have to be asked; else empty
  DataReader reader_;
  std::string text_;  // that is not yet in a file
  std::optional<NewMail> arriving_;
  LONGLONG room_ = 0;    // that it takes on the disk
  std::string refusal_;  // for the end of the text
};

}  // namespace smtp
