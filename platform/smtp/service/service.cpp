// The SMTP service as a whole: it starts and stops its parts, and takes accepted mail to its delivery.
#include "platform/smtp/service.h"

#include <csignal>
#include <map>

#include "platform/com/error.h"
#include "platform/smtp/service/delivery.h"
#include "platform/smtp/service/pickup_reader.h"
#include "platform/smtp/service/queue_folder.h"
#include "platform/smtp/service/refusals.h"
#include "platform/smtp/service/schedule.h"
#include "platform/smtp/service/server.h"
#include "platform/smtp/service/sweeper.h"
#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/text/address.h"
#include "platform/text/compare.h"
#include "platform/text/format.h"

namespace smtp {
namespace {

constexpr char kQueueFolder[] = "queue";
constexpr char kWelcomeClients[] = "welcome_clients.txt";  // who restarts in a siege must not lock them out
constexpr DWORD kPauseAfterTrouble = 60;                   // seconds
constexpr DWORD kQuestionPeriod = 15'000;                  // milliseconds
constexpr DWORD kSavePeriod = 10 * 60 * 1000;              // of the file above
constexpr std::chrono::seconds kTimeForTransfers{3};       // that run when the service is asked to stop

// Every place that has mail has a postmaster.
IsLocal WithPostmaster(IsLocal is_local) {
  return [is_local = std::move(is_local)](std::string_view address) {
    return text::Address(address) == text::Address(u"postmaster") || is_local(address);
  };
}

std::string WelcomeClientsFile() {
  return sys::JoinPath(sys::InstallationFolder(), kWelcomeClients);
}

}  // namespace

struct Service::State {
  State(const ServiceSettings& settings, const EventHandlers& handlers, const Callbacks& callbacks);
  ~State();
  void TakeStock(const std::vector<FoundMail>& waiting);
  void AcceptMail(com::Ptr<Mail> mail);
  void Enqueue(const QueuedMail& mail, Turn turn);  // a new one
  void Plan(QueuedMail mail, Turn turn);
  void Deliver(QueuedMail mail, Stage stage);
  void AskServers();
  void SaveWelcomeClients();

  const Callbacks callbacks;
  const Journal& journal = callbacks.journal;
  const QueueFolder folder;
  FreshCopies fresh_copies{folder.path(), journal};
  NextHop mail_server;
  NextHop next_hop;
  Parties parties;
  KnownRecipients known_recipients;
  Refusals refused_recipients{"recipients or mails were turned away", journal};
  const DeliveryRules delivery_rules;
  const SessionRules session_rules;
  std::map<Stage, Schedule> schedules;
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
      known_recipients(settings, callbacks),
      delivery_rules{
          .folder = folder.path(),
          .handlers = handlers,
          .callbacks = callbacks,
          .own_networks = Networks(settings.relay_networks),
          .mail_server = mail_server,
          .next_hop = next_hop,
          .accept = [this](com::Ptr<Mail> mail) { AcceptMail(std::move(mail)); },
          .plan = [this](const Mail& mail, Turn turn) { Enqueue(mail.InQueue(delivery_rules.own_networks), turn); },
          .copies = fresh_copies,
          .seen_recipients = known_recipients.seen(),
          .parties = parties},
      session_rules{.folder = folder.path(),
                    .handlers = handlers,
                    .callbacks = callbacks,
                    .parties = parties,
                    .known_recipients = &known_recipients,
                    .tell_refusal = [this](std::string_view line) { refused_recipients.Tell(line); },
                    .has_next_hop = next_hop.exists(),
                    .largest_message = settings.largest_message,
                    .accept = delivery_rules.accept} {
  RequireUsable(settings);
  sys::RaiseFileLimit();
  signal(SIGPIPE, SIG_IGN);  // a server that hangs up in an encrypted connection ends only that
  parties.good_mails.AddNames(sys::ReadWholeFile(WelcomeClientsFile()).value_or(""));
  schedules[Stage::kHere];
  if (mail_server.exists()) schedules[Stage::kMailServer];
  if (next_hop.exists()) schedules[Stage::kNextHop];
  const std::vector<FoundMail> waiting = folder.FindMails();
  server.emplace(settings, session_rules);
  const auto may_report = [this](const std::string& receiver, const std::string& name) {
    return callbacks.is_local(receiver) || delivery_rules.MayReport(name);
  };
  pickup.emplace(folder.path(), delivery_rules.accept, may_report, journal);
  sweeper.emplace(settings.swept_folders);
  // Where mail goes to another server, the workers are also the connections to it, so there is none beside them.
  for (auto& [stage, schedule] : schedules) {
    schedule.Start(settings.queue_workers, stage == Stage::kHere ? Schedule::MostWaiting() : 0);
  }
  timers.emplace().Add([this] { AskServers(); }, kQuestionPeriod, kQuestionPeriod);
  timers->Add([this] { SaveWelcomeClients(); }, kSavePeriod, kSavePeriod);
  stocktaking.emplace([this, waiting] { TakeStock(waiting); });
}

Service::State::~State() {
  const auto end_of_transfers = std::chrono::steady_clock::now() + kTimeForTransfers;
  is_stopping = true;
  stocktaking.reset();
  timers.reset();
  SaveWelcomeClients();
  for (auto& [stage, schedule] : schedules) schedule.Close();
  known_recipients.Stop();
  server.reset();
  pickup.reset();
  mail_server.Stop(end_of_transfers);
  next_hop.Stop(end_of_transfers);
  for (auto& [stage, schedule] : schedules) schedule.Stop();
}

// There may be so many that new mail must not wait until they are read.
void Service::State::TakeStock(const std::vector<FoundMail>& waiting) {
  for (const FoundMail& found : waiting) {
    if (is_stopping) return;
    const auto take = [&] {
      const std::optional<QueuedMail> mail = folder.Take(found, journal, delivery_rules.own_networks);
      if (mail) Enqueue(*mail, {});
      return S_OK;
    };
    if (const HRESULT result = com::Guard(take); FAILED(result)) {
      journal(text::Format("%s: waits for the next start: %S", found.id, sys::ErrorText(DWORD(result))));
    }
  }
}

void Service::State::AcceptMail(com::Ptr<Mail> mail) {
  for (Recipient& recipient : mail->record().recipients) {
    const std::string address = recipient.Address();
    recipient.is_for_handler = callbacks.is_for_handler(address) && !callbacks.is_local(address);
  }
  mail->Save(&fresh_copies);
  std::vector<std::string> recipients;
  for (const Recipient& recipient : mail->record().recipients) recipients.push_back(recipient.Address());
  const Properties& properties = mail->record().properties;
  const std::string place = properties.Text(kConnectionAddress) + properties.Text(kPickupFileName);
  journal(text::Format("%s: %s, %I64u bytes", mail->id(), DescribeWay(mail->Sender(), place, recipients),
                       mail->ContentSize()));
  const QueuedMail queued = mail->InQueue(delivery_rules.own_networks);
  mail.Reset();
  Enqueue(queued, {});
}

void Service::State::Enqueue(const QueuedMail& mail, Turn turn) {
  parties.waiting_mails.Add(mail.party, 1);
  parties.room.Add(mail.party, LONGLONG(mail.room));
  Plan(mail, turn);
}

void Service::State::Plan(QueuedMail mail, Turn turn) {
  const Claim claim = parties.ClaimOf(mail.party, mail.is_own);
  mail.since = sys::Uptime();
  const auto deliver = [this, mail = std::move(mail), stage = turn.stage] { Deliver(mail, stage); };
  schedules.at(turn.stage).Add(claim, deliver, turn.seconds);
}

void Service::State::Deliver(QueuedMail mail, Stage stage) {
  std::optional<Turn> next;
  const HRESULT result = com::Guard([&] {
    Delivery delivery(delivery_rules, &mail);
    next = delivery.Run(stage);
    if (delivery.was_taken()) schedules.at(stage).TryAll();  // a server that takes one mail takes the others too
    return S_OK;
  });
  if (FAILED(result)) {
    journal(text::Format("%s: waits, for there is a problem: %S", mail.id, sys::ErrorText(DWORD(result))));
    // Its files may come back before the next start, but not by themselves.
    if (result != HRESULT_FROM_WIN32(ERROR_FILE_NOT_FOUND)) next = {Stage::kHere, kPauseAfterTrouble};
  }
  if (next) return Plan(mail, *next);
  parties.waiting_mails.Add(mail.party, -1);
  parties.room.Add(mail.party, -LONGLONG(mail.room));
  if (!mail_server.exists()) parties.room_in_mailboxes.Add(mail.party, LONGLONG(mail.room));
}

// Mail for a server that is away waits for hours. One mail at a time asks for all whether it is back.
void Service::State::AskServers() {
  for (auto& [stage, schedule] : schedules) {
    if (stage != Stage::kHere) schedule.TryNext();
  }
}

void Service::State::SaveWelcomeClients() {
  sys::ReplaceFile(WelcomeClientsFile(), parties.good_mails.Names());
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
