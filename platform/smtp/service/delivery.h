// The way of one mail out of the queue: the event at its submission, mailboxes here, the event before it leaves, the
// next hop, and a report about those who can't get it.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "platform/smtp/service.h"
#include "platform/smtp/service/failure_report.h"
#include "platform/smtp/service/new_mail.h"
#include "platform/smtp/service/next_hop.h"

namespace smtp {

// What all deliveries of a service share.
struct DeliveryRules {
  std::string folder;  // of the queue
  EventHandlers handlers;
  IsLocal is_local;
  Journal journal;
  const NextHop& next_hop;
  Accept accept;  // for reports
};

class Delivery {
 public:
  Delivery(const DeliveryRules& rules, const std::string& id);

  // One attempt. Seconds until the next one, or nothing when the mail has left the queue.
  std::optional<DWORD> Run();

 private:
  void Submit();
  void DeliverHere();
  void DeliverTo(Recipient* recipient, IStream* content, const std::string& folder);
  void SendOut();
  void Settle(Recipient* recipient, const Answer& answer);
  void ReportFailures();
  void ReportToSender(const std::vector<Recipient*>& failed);
  void KeepAsBadMail(const std::vector<Recipient*>& failed);

  bool IsOver() const;  // nobody waits for it any more
  bool IsTooOld() const;
  std::vector<Recipient*> Waiting(bool is_local);
  template <class... T>
  void Tell(std::string_view format, const T&... values) const;

  const DeliveryRules& rules_;
  const com::Ptr<Mail> mail_;
};

}  // namespace smtp
