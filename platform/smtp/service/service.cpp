// The SMTP service as a whole: it starts and stops its parts, and takes accepted mail to its delivery.
#include "platform/smtp/service.h"

#include <csignal>

#include "platform/com/error.h"
#include "platform/smtp/service/delivery.h"
#include "platform/smtp/service/pickup_reader.h"
#include "platform/smtp/service/queue_folder.h"
#include "platform/smtp/service/refusal_lines.h"
#include "platform/smtp/service/schedule.h"
#include "platform/smtp/service/server.h"
#include "platform/smtp/service/sweeper.h"
#include "platform/system/clock.h"
#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/text/address.h"
#include "platform/text/format.h"

namespace smtp {
namespace {

constexpr char kQueueFolder[] = "queue";
constexpr DWORD kPauseAfterTrouble = 60;              // seconds
constexpr DWORD kLookPeriod = 1000;                   // milliseconds
constexpr std::chrono::seconds kTimeForTransfers{3};  // that run when the service is asked to stop

// Every place that has mail has a postmaster.
IsLocal WithPostmaster(IsLocal is_local) {
  return [is_local = std::move(is_local)](std::string_view address) {
    return text::Address(address) == text::Address(u"postmaster") || is_local(address);
  };
}

}  // namespace

struct Service::State {
  State(const ServiceSettings& settings, const EventHandlers& handlers, const Callbacks& callbacks);
  ~State();
  void TakeStock(const std::vector<FoundMail>& waiting);
  void AcceptMail(com::Ptr<Mail> mail);
  void Enqueue(QueuedMail mail);  // a new one
  void Plan(QueuedMail mail, NextStep next);
  void Deliver(QueuedMail* mail, Stage stage, bool may_begin);
  std::vector<Schedule*> Schedules();

  const Callbacks callbacks;
  const Journal& journal = callbacks.journal;
  const QueueFolder folder;
  FreshCopies fresh_copies{folder.path(), journal};
  RemoteServer mail_server;
  RemoteServer next_hop;
  Parties parties;
  KnownRecipients known_recipients;
  RefusalLines refused_recipients{"recipients or mails were turned away", journal};
  const DeliveryRules delivery_rules;
  const SessionRules session_rules;
  Schedule work_here, long_work_here;
  std::optional<Sweeper> sweeper;
  std::optional<PickupReader> pickup;
  std::optional<Server> server;
  std::optional<sys::TimerQueue> timers;
  std::atomic<bool> is_stopping = false;
  std::optional<sys::Thread> stocktaking;
};

Service::State::State(const ServiceSettings& settings, const EventHandlers& handlers,
                      const Callbacks& service_callbacks)
    : callbacks(service_callbacks),
      folder(sys::JoinPath(sys::InstallationFolder(), kQueueFolder)),
      mail_server("mail server", settings.mail_server, journal),
      next_hop("next hop", settings.next_hop, journal),
      known_recipients(mail_server, callbacks),
      delivery_rules{.folder = folder.path(),
                     .handlers = handlers,
                     .callbacks = callbacks,
                     .own_networks = Networks(settings.relay_networks),
                     .mail_server = mail_server,
                     .next_hop = next_hop,
                     .accept = [this](com::Ptr<Mail> mail) { AcceptMail(std::move(mail)); },
                     .plan = [this](const Mail& mail) { Enqueue(mail.InQueue(delivery_rules.own_networks)); },
                     .copies = fresh_copies,
                     .known_recipients = known_recipients,
                     .parties = parties},
      session_rules{.folder = folder.path(),
                    .handlers = handlers,
                    .callbacks = callbacks,
                    .parties = parties,
                    .known_recipients = known_recipients,
                    .tell_refusal = [this](std::string_view line) { refused_recipients.Tell(line); },
                    .has_next_hop = next_hop.exists(),
                    .largest_message = settings.largest_message,
                    .accept = delivery_rules.accept} {
  RequireUsable(settings);
  sys::RaiseFileLimit();
  signal(SIGPIPE, SIG_IGN);  // a server that hangs up in an encrypted connection ends only that
  for (Schedule* const here : {&work_here, &long_work_here})
    here->Start(settings.queue_workers, Schedule::MostWaiting());
  for (RemoteServer* const server : {&mail_server, &next_hop})
    server->Start(std::max(settings.queue_workers, Schedule::kMostConnections));
  const std::vector<FoundMail> waiting = folder.FindMails();
  server.emplace(settings, session_rules);
  const auto may_report = [this](const std::string& receiver, const std::string& name) {
    return callbacks.is_local(receiver) || parties.MayReport(name);
  };
  pickup.emplace(folder.path(), delivery_rules.accept, may_report, journal);
  sweeper.emplace(settings.swept_folders);
  timers.emplace();
  for (RemoteServer* const server : {&mail_server, &next_hop})
    timers->Add([server] { server->Look(); }, kLookPeriod, kLookPeriod);
  stocktaking.emplace([this, waiting] { TakeStock(waiting); });
}

Service::State::~State() {
  for (RemoteServer* const server : {&mail_server, &next_hop})
    server->Stop(std::chrono::steady_clock::now() + kTimeForTransfers);
  is_stopping = true;
  stocktaking.reset();
  timers.reset();
  for (Schedule* const each : Schedules()) each->Close();
  server.reset();
  pickup.reset();
  for (Schedule* const each : Schedules()) each->Stop();
}

// By stage.
std::vector<Schedule*> Service::State::Schedules() {
  return {&work_here, &mail_server.mails(), &next_hop.mails(), &work_here, &long_work_here};
}

// There may be so many that new mail must not wait until they are read.
void Service::State::TakeStock(const std::vector<FoundMail>& waiting) {
  for (const FoundMail& found : waiting) {
    if (is_stopping) return;
    const auto take = [&] {
      std::optional<QueuedMail> mail = folder.Take(found, journal, delivery_rules.own_networks);
      if (mail) Enqueue(*std::move(mail));
      return S_OK;
    };
    if (const HRESULT result = com::Guard(take); FAILED(result)) {
      journal(text::Format("%s: waits for the next start: %S", found.id, sys::ErrorText(DWORD(result))));
    }
  }
}

void Service::State::AcceptMail(com::Ptr<Mail> mail) {
  std::vector<std::string> recipients;
  for (Recipient& recipient : mail->record().recipients) {
    const std::string& address = recipients.emplace_back(recipient.Address());
    recipient.is_for_handler = callbacks.is_for_handler(address) && !callbacks.is_local(address);
  }
  const Properties& properties = mail->record().properties;
  const std::string place = properties.Text(kConnectionAddress) + properties.Text(kPickupFileName);
  const std::string line = text::Format("%s: %s, %I64u bytes", mail->id(),
                                        DescribeWay(mail->Sender(), place, recipients), mail->ContentSize());
  QueuedMail queued = mail->InQueue(delivery_rules.own_networks);
  mail->Save(&fresh_copies);
  mail.Reset();
  com::Guard([&] { return journal(line), S_OK; });
  Enqueue(std::move(queued));
}

void Service::State::Enqueue(QueuedMail mail) {
  com::Guard([&] {
    parties.waiting_mails.Add(mail.party, 1);
    parties.room.Add(mail.party, LONGLONG(mail.room));
    return S_OK;
  });
  Plan(std::move(mail), {});
}

// Nobody else knows of it: while memory is short, it tries again.
void Service::State::Plan(QueuedMail mail, NextStep next) {
  mail.due = sys::Uptime() + next.seconds * 1000ull;
  const auto plan = [&] {
    Claim claim = {mail.party, Standing::kStranger};
    // Nobody forges senders there. What a server puts off again and again doesn't hold up the rest of his mail.
    if (mail.is_own) claim = {mail.own_sender + (mail.pause > 0 ? " again" : ""), Standing::kOwn, mail.own_sender};
    const auto deliver = [this, mail, stage = next.stage](bool may_begin) mutable {
      return Deliver(&mail, stage, may_begin), true;
    };
    Schedules().at(size_t(next.stage))->Add(claim, deliver, next.seconds);
    return S_OK;
  };
  while (FAILED(com::Guard(plan))) sys::Sleep(100);
}

void Service::State::Deliver(QueuedMail* mail, Stage stage, bool may_begin) {
  std::optional<NextStep> next;
  const HRESULT result = com::Guard([&] {
    next = Delivery(delivery_rules, mail).Run(stage, may_begin);
    return S_OK;
  });
  if (FAILED(result)) {
    journal(text::Format("%s: waits, for there is a problem: %S", mail->id, sys::ErrorText(DWORD(result))));
    // Its files may come back before the next start, but not by themselves.
    if (result != HRESULT_FROM_WIN32(ERROR_FILE_NOT_FOUND)) next = {Stage::kHere, kPauseAfterTrouble};
  }
  if (!next) return parties.waiting_mails.Add(mail->party, -1);
  Plan(std::move(*mail), *next);
}

Service::Service(const ServiceSettings& settings, const EventHandlers& handlers, Callbacks callbacks) {
  callbacks.is_local = WithPostmaster(std::move(callbacks.is_local));
  state_ = std::make_unique<State>(settings, handlers, callbacks);
  address_ = state_->server->address();
}

Service::~Service() = default;

void Service::Stop() {
  state_.reset();
}

}  // namespace smtp
