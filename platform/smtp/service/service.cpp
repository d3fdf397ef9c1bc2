#include "platform/smtp/service.h"

#include <csignal>

#include "platform/com/error.h"
#include "platform/smtp/service/delivery.h"
#include "platform/smtp/service/pickup_reader.h"
#include "platform/smtp/service/queue_folder.h"
#include "platform/smtp/service/schedule.h"
#include "platform/smtp/service/server.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/text/compare.h"
#include "platform/text/format.h"

namespace smtp {
namespace {

constexpr char kQueueFolder[] = "queue";
constexpr DWORD kPauseAfterTrouble = 60;  // seconds

// Every place that has mail has a postmaster.
IsLocal WithPostmaster(IsLocal is_local) {
  return [is_local = std::move(is_local)](std::string_view address) {
    return text::EqualNoCaseAscii(address, "postmaster") || is_local(address);
  };
}

}  // namespace

struct Service::State {
  State(const ServiceSettings& settings, const EventHandlers& handlers, const IsLocal& is_local,
        const Journal& journal);
  ~State();
  void AcceptMail(com::Ptr<Mail> mail);
  std::optional<DWORD> Deliver(const std::string& id);

  const Journal journal;
  const QueueFolder folder;
  NextHop next_hop;
  const DeliveryRules delivery_rules;
  const SessionRules session_rules;
  Schedule schedule;
  std::optional<PickupReader> pickup;
  std::optional<Server> server;
};

Service::State::State(const ServiceSettings& settings, const EventHandlers& handlers, const IsLocal& is_local,
                      const Journal& journal)
    : journal(journal),
      folder(sys::JoinPath(sys::InstallationFolder(), kQueueFolder)),
      next_hop(settings.next_hop),
      delivery_rules{.folder = folder.path(),
                     .handlers = handlers,
                     .is_local = is_local,
                     .journal = journal,
                     .next_hop = next_hop,
                     .accept = [this](com::Ptr<Mail> mail) { AcceptMail(std::move(mail)); }},
      session_rules{.folder = folder.path(),
                    .handlers = handlers,
                    .is_local = is_local,
                    .journal = journal,
                    .has_next_hop = next_hop.exists(),
                    .largest_message = settings.largest_message,
                    .accept = delivery_rules.accept},
      schedule([this](const std::string& id) { return Deliver(id); }) {
  sys::RaiseFileLimit();
  signal(SIGPIPE, SIG_IGN);  // a server that hangs up in an encrypted connection ends only that
  for (const std::string& id : folder.TakeStock(journal)) schedule.Add(id);
  server.emplace(settings, session_rules);
  pickup.emplace(folder.path(), delivery_rules.accept, journal);
  schedule.Start(settings.queue_workers);
}

Service::State::~State() {
  server.reset();
  pickup.reset();
  next_hop.Stop();
  schedule.Stop();
}

void Service::State::AcceptMail(com::Ptr<Mail> mail) {
  mail->Save();
  std::string recipients;
  for (const Recipient& recipient : mail->record().recipients) {
    recipients.append(recipients.empty() ? "" : ", ").append(recipient.Address());
  }
  const Properties& properties = mail->record().properties;
  const std::string place = properties.Text(kConnectionAddress) + properties.Text(kPickupFileName);
  journal(text::Format("%s: from %s%s to %s, %I64u bytes", mail->id(), mail->Sender(),
                       place.empty() ? "" : " (" + place + ")", recipients, mail->ContentSize()));
  const std::string id = mail->id();
  mail.Reset();
  schedule.Add(id);
}

std::optional<DWORD> Service::State::Deliver(const std::string& id) {
  std::optional<DWORD> next;
  const HRESULT result = com::Guard([&] { return next = Delivery(delivery_rules, id).Run(), S_OK; });
  if (SUCCEEDED(result)) return next;
  journal(text::Format("%s: waits, for there is a problem: %S", id, sys::ErrorText(DWORD(result))));
  // Its files may come back before the next start, but not by themselves.
  if (result == HRESULT_FROM_WIN32(ERROR_FILE_NOT_FOUND)) return std::nullopt;
  return kPauseAfterTrouble;
}

Service::Service(const ServiceSettings& settings, const EventHandlers& handlers, IsLocal is_local, Journal journal)
    : state_(std::make_unique<State>(settings, handlers, WithPostmaster(std::move(is_local)), journal)),
      address_(state_->server->address()) {}

Service::~Service() = default;

void Service::Stop() {
  state_.reset();
}

}  // namespace smtp
