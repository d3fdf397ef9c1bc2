// The way of one mail out of the queue: the event at its submission, mailboxes here or the mail server that has them,
// the event before it leaves, the next hop, and a report about those who can't get it.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "platform/com/error.h"
#include "platform/smtp/service.h"
#include "platform/smtp/service/failure_report.h"
#include "platform/smtp/service/fresh_copies.h"
#include "platform/smtp/service/known_recipients.h"
#include "platform/smtp/service/networks.h"
#include "platform/smtp/service/new_mail.h"
#include "platform/smtp/service/outgoing_text.h"
#include "platform/smtp/service/parties.h"
#include "platform/smtp/service/remote_server.h"

namespace smtp {

// Each has workers of its own, so that a server which is silent holds up only the mail for itself. An attempt begins
// with kHere, where no other server is waited for, and again with kLongHere when a handler says that it takes long. If
// the server puts it off, it goes on where it was. It ends with kReport when the server has refused somebody for good.
enum class Stage { kHere, kMailServer, kNextHop, kReport, kLongHere };

// What comes next for a mail.
struct NextStep {
  Stage stage = Stage::kHere;
  DWORD seconds = 0;  // from now
};

// What all deliveries of a service share.
struct DeliveryRules {
  std::string folder;  // of the queue
  EventHandlers handlers;
  Callbacks callbacks;
  Networks own_networks;
  RemoteServer& mail_server;
  RemoteServer& next_hop;
  Accept accept;                               // for reports
  std::function<void(const Mail& mail)> plan;  // for a new one
  FreshCopies& copies;
  KnownRecipients& known_recipients;
  Parties& parties;
};

class Delivery {
 public:
  Delivery(const DeliveryRules& rules, QueuedMail* mail);
  ~Delivery() {
    com::Guard([this] { return TellOutcomes(), S_OK; });  // of an attempt that broke off
  }

  // Nothing when the mail has left the queue. Where it may not begin with a server, it only hears why it waits.
  std::optional<NextStep> Run(Stage stage, bool may_begin);

 private:
  enum class Kind { kLocal, kRemote, kForHandler, kList };  // of a recipient

  void CountTime(Stage stage);
  void Save();
  void RequireFlushed(bool has_mailboxes_flushed);
  void DoWhatCanBeDoneHere();
  bool Submit();
  bool PrepareToLeave();
  void PutOff();
  void BeginAgainForLists();
  void SettleWithHandler();
  void StoreInMailboxes();
  std::optional<Stage> PrepareTransfer();
  void SplitOff(const std::vector<Recipient*>& leaving);
  void SendToMailServer();
  void Transfer(RemoteServer& server, std::vector<Recipient*> recipients, const FieldChanges& changes);
  void NoteExistence(const Recipient& recipient, const Answer& answer) const;
  void Settle(Recipient* recipient, const Answer& answer);
  void TellOutcomes();
  void ReportFailures();
  void ReportToSender(const std::vector<Recipient*>& failed);
  void KeepAsBadMail(const std::vector<Recipient*>& failed);
  std::optional<NextStep> EndAttempt(Stage stage);

  bool IsOver() const;         // nobody waits for it any more
  ssize_t Unfinished() const;  // recipients
  bool WaitsForListsAlone();
  bool IsTooOld() const;
  bool IsFromStranger() const;
  bool MayReachOthers() const;
  bool MayHear();  // the sender
  Kind KindOf(const Recipient& recipient) const;
  std::vector<Recipient*> Waiting(Kind kind);
  template <class... T>
  void Tell(std::string_view format, const T&... values) const;

  const DeliveryRules& rules_;
  QueuedMail& queued_;
  const com::Ptr<Mail> mail_;
  // The recipients of each, with its reason, of which the journal has not heard.
  std::map<std::pair<std::string_view, std::string>, std::vector<std::string>> outcomes_;
  bool is_judged_ = true;
  bool may_begin_ = true;
  DWORD first_pause_, longest_pause_;         // before the next attempt, in seconds; each is half as long again
  std::shared_ptr<const void> conversation_;  // with a server: ends once the mail is stored
};

}  // namespace smtp
