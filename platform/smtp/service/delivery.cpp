#include "platform/smtp/service/delivery.h"

#include "platform/com/last_error.h"
#include "platform/smtp/mail_file.h"
#include "platform/smtp/mailbox.h"
#include "platform/smtp/pickup.h"
#include "platform/smtp/service/fire_events.h"
#include "platform/system/clock.h"
#include "platform/system/long_wait.h"
#include "platform/system/machine.h"
#include "platform/system/path.h"
#include "platform/system/successor.h"
#include "platform/system/uptime.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

namespace smtp {
namespace {

constexpr ULONGLONG kSecond = 10'000'000;  // of a file time
// In seconds.
constexpr ULONGLONG kLongestWait = 2 * 24 * 60 * 60;
constexpr DWORD kFirstPause = 15;                                           // a new list is known by then
constexpr DWORD kFirstPauseOfServer = 2;                                    // that takes no more connections
constexpr DWORD kFirstPauseOfHandler = 4, kLongestPauseOfHandler = 2 * 60;  // that cannot judge a mail
constexpr DWORD kLongestPause = 10 * 60, kLongestPauseOfCopies = 4 * 60 * 60;

constexpr char kJunkFolder[] = "Junk";
// Beside the field for junk, the rules of the mail server file a mail by this one.
constexpr char kFolderField[] = "X-Quillon-Folder";

constexpr char kNotTaken[] = "the mail was not taken as a command";
constexpr char kNotHandedOver[] = "it could not be handed to the list server";

// Filters that have sent a mail elsewhere leave this.
bool WantsNoReport(const Recipient& recipient) {
  DWORD flags = 0;
  recipient.properties.GetNumber(kRecipientFlags, &flags);
  return flags & kNotifyNever;
}

}  // namespace

Delivery::Delivery(const DeliveryRules& rules, QueuedMail* mail)
    : rules_(rules),
      queued_(*mail),
      mail_(com::Make<Mail>(rules.folder, mail->id)),
      first_pause_(kFirstPause),
      longest_pause_(kLongestPause) {
  for (Recipient& recipient : mail_->record().recipients)
    recipient.is_done |= mail->unsaved_deliveries.contains(recipient.Address());
}

template <class... T>
void Delivery::Tell(std::string_view format, const T&... values) const {
  rules_.callbacks.journal(mail_->id() + ": " + text::Format(format, values...));
}

std::optional<NextStep> Delivery::Run(Stage stage, bool may_begin) {
  may_begin_ = may_begin;
  CountTime(stage);
  if (stage == Stage::kHere || stage == Stage::kLongHere) {
    const DWORD may_take_long = std::exchange(stage, Stage::kHere) == Stage::kLongHere;
    com::Check(mail_->PutDWORD(kMayTakeLong, may_take_long));
    is_judged_ = Submit();
    if (is_judged_) DoWhatCanBeDoneHere();
    is_judged_ = is_judged_ && PrepareToLeave();
    DWORD takes_long = 0;
    mail_->GetDWORD(kMayTakeLong, &takes_long);
    if (!is_judged_ && takes_long != may_take_long) {
      if (mail_->record().is_submitted) Save();  // else there is nothing new
      return NextStep{Stage::kLongHere};
    }
    if (!is_judged_) PutOff();
  }
  if (stage == Stage::kMailServer) SendToMailServer();
  if (stage == Stage::kNextHop) Transfer(rules_.next_hop, Waiting(Kind::kRemote), {});
  TellOutcomes();
  if (stage == Stage::kHere || stage == Stage::kReport) ReportFailures();
  if (stage == Stage::kHere && is_judged_ && !IsOver()) {
    if (const std::optional<Stage> transfer = PrepareTransfer()) return NextStep{*transfer};
  }
  return EndAttempt(stage);
}

// While a server takes other mail, one that is due only waits for its turn.
void Delivery::CountTime(Stage stage) {
  const ULONGLONG now = sys::Uptime(), due = std::min(queued_.due, now);
  const ULONGLONG last_decision = stage == Stage::kMailServer ? rules_.mail_server.LastDecision("")
                                  : stage == Stage::kNextHop  ? rules_.next_hop.LastDecision(queued_.own_sender)
                                                              : 0;
  mail_->record().seconds_tried += (due - queued_.since + now - std::clamp(last_decision, due, now)) / 1000;
  queued_.since = now;
}

void Delivery::Save() {
  RequireFlushed(rules_.copies.FlushMailboxes(mail_->id()));
  mail_->Save();
  queued_.unsaved_deliveries.clear();
}

std::optional<NextStep> Delivery::EndAttempt(Stage stage) {
  if (IsOver()) {
    RequireFlushed(rules_.copies.Forget(mail_->id()));
    mail_->Remove();
    // What lies in mailboxes here or in the quarantine still takes its room.
    if (rules_.mail_server.exists() && !mail_->IsRemoved())
      rules_.parties.room.Add(queued_.party, -LONGLONG(queued_.room));
    return std::nullopt;
  }
  Save();
  // Whether the sender may hear of a failure can take long to find out. No other mail for that server waits for it.
  const auto has_failed = [](const Recipient& each) { return !each.is_done && !each.failure.empty(); };
  const bool was_transfer = stage == Stage::kMailServer || stage == Stage::kNextHop;
  if (was_transfer && std::ranges::any_of(mail_->record().recipients, has_failed)) return NextStep{Stage::kReport};
  RemoteServer* const server = stage == Stage::kMailServer ? &rules_.mail_server
                               : stage == Stage::kNextHop  ? &rules_.next_hop
                                                           : nullptr;
  // It goes on there alone, unless that server may have it already.
  const Kind kind = stage == Stage::kMailServer ? Kind::kLocal : Kind::kRemote;
  const bool is_for_server = server && ssize(Waiting(kind)) == Unfinished() && !queued_.may_have_arrived;
  if (is_for_server && (!may_begin_ || server->Refusal(queued_.own_sender))) {
    // With a pause it lines up apart, so that every second turn is for those that haven't asked yet.
    if (may_begin_) queued_.pause = std::max(queued_.pause, first_pause_);
    return NextStep{stage};
  }
  if (queued_.may_have_arrived) longest_pause_ = kLongestPauseOfCopies;
  // One that was tried earlier waits no longer for that.
  const DWORD pause = queued_.due <= queued_.since ? queued_.pause * 3 / 2 : queued_.pause;
  const DWORD seconds = std::clamp(pause, first_pause_, longest_pause_);
  seconds < 60 ? Tell("the next attempt is in %lu seconds", seconds)
               : Tell("the next attempt is in %lu minutes", seconds / 60);
  queued_.pause = seconds;
  return NextStep{is_for_server ? stage : Stage::kHere, seconds};
}

// Otherwise the next attempt delivers it to all once more.
void Delivery::RequireFlushed(bool has_mailboxes_flushed) {
  if (has_mailboxes_flushed) return;
  queued_.unsaved_deliveries.clear();
  throw _com_error(com::LastResult());
}

bool Delivery::IsOver() const {
  return mail_->IsRemoved() || Unfinished() == 0;
}

ssize_t Delivery::Unfinished() const {
  return std::ranges::count(mail_->record().recipients, false, &Recipient::is_done);
}

// Not by its age: the service may have been off, the machine asleep, or the clock wrong.
bool Delivery::IsTooOld() const {
  return mail_->record().seconds_tried >= kLongestWait;
}

// Own users write from the own networks and by way of this machine. So does mail that others have sent: what a server
// in front hands on, and what is fetched or forwarded through the pickup folder.
bool Delivery::IsFromStranger() const {
  const Properties& properties = mail_->record().properties;
  const std::string client = properties.Text(kConnectionAddress);
  if (!client.empty() && !rules_.own_networks.Contain(client)) return true;
  const bool may_be_handed_on = !properties.Text(kPickupFileName).empty() || rules_.callbacks.hands_on(client);
  return may_be_handed_on && !rules_.callbacks.is_local(mail_->Sender());
}

Delivery::Kind Delivery::KindOf(const Recipient& recipient) const {
  if (recipient.is_for_handler) return Kind::kForHandler;
  if (rules_.callbacks.is_list(recipient.Address())) return Kind::kList;
  return rules_.callbacks.is_local(recipient.Address()) ? Kind::kLocal : Kind::kRemote;
}

std::vector<Recipient*> Delivery::Waiting(Kind kind) {
  std::vector<Recipient*> waiting;
  for (Recipient& recipient : mail_->record().recipients) {
    if (!recipient.is_done && recipient.failure.empty() && KindOf(recipient) == kind) waiting.push_back(&recipient);
  }
  return waiting;
}

void Delivery::DoWhatCanBeDoneHere() {
  if (IsOver()) return;
  SettleWithHandler();
  for (Recipient* const list : Waiting(Kind::kList)) Settle(list, {Answer::kLater, kNotHandedOver});
  if (!rules_.mail_server.exists()) StoreInMailboxes();
  if (rules_.next_hop.exists()) return;
  for (Recipient* const recipient : Waiting(Kind::kRemote)) Settle(recipient, {Answer::kLater, "no next hop is set"});
}

bool Delivery::WaitsForListsAlone() {
  const ssize_t lists = ssize(Waiting(Kind::kList));
  return lists != 0 && lists == Unfinished();
}

// The event has the mail again, without those who are done with it.
void Delivery::BeginAgainForLists() {
  if (!WaitsForListsAlone()) return;
  MailRecord& record = mail_->record();
  std::erase_if(record.recipients, [](const Recipient& recipient) { return recipient.is_done; });
  record.is_submitted = false;
}

// What the event brings is saved only if the mail has to wait. After a crash before that, the event begins again with
// the mail as it came. False when the handler cannot judge it now.
bool Delivery::Submit() {
  BeginAgainForLists();
  if (mail_->record().is_submitted || !rules_.handlers.submission) return true;
  if (!FireSubmissionEvent(rules_.handlers, mail_.get(), rules_.callbacks.journal)) return false;
  mail_->record().is_submitted = true;
  if (IsOver()) Tell("not delivered, for a filter has seen to it");
  return true;
}

// The event before it leaves, ahead of its turn there: no other mail waits until this one is scanned. False as above.
bool Delivery::PrepareToLeave() {
  const auto none = [&](Kind kind) { return Waiting(kind).empty(); };
  if (IsOver() || !rules_.next_hop.exists() || none(Kind::kRemote)) return true;
  if (!none(Kind::kLocal) || !none(Kind::kList)) return true;  // the copy that leaves comes here, too
  if (!FireOutboundEvent(rules_.handlers, mail_.get(), rules_.callbacks.journal)) return false;
  if (IsOver()) Tell("not delivered, for a filter has seen to it");
  return true;
}

// Until a handler can judge it.
void Delivery::PutOff() {
  first_pause_ = kFirstPauseOfHandler;
  longest_pause_ = kLongestPauseOfHandler;
  const std::string reason = mail_->record().properties.Text(kAnswerReason);
  const std::string text = "the filters cannot judge it now" + (reason.empty() ? "" : ": " + reason);
  for (Recipient& recipient : mail_->record().recipients) {
    if (!recipient.is_done) Settle(&recipient, {Answer::kLater, text});
  }
}

void Delivery::SettleWithHandler() {
  for (Recipient* const recipient : Waiting(Kind::kForHandler)) {
    DWORD is_taken = 0;
    recipient->properties.GetNumber(kRecipientIsTaken, &is_taken);
    Settle(recipient, is_taken ? Answer{Answer::kTaken, "its handler"} : Answer{Answer::kRefused, kNotTaken});
  }
}

// A delivery that is repeated after a crash makes no second copy: the mailbox belongs to the recipient, and the name to
// the mail.
void Delivery::StoreInMailboxes() {
  const std::string& named_folder = mail_->record().mailbox_folder;
  const std::string folder = named_folder.empty() && mail_->IsJunk() ? kJunkFolder : named_folder;
  const std::string place = folder.empty() ? "its mailbox" : "its folder " + folder;
  const ULONGLONG seconds = (mail_->Arrival() - sys::FileTimeOf(0, 0)) / kSecond;
  const std::string sender = mail_->Sender();
  const std::vector<Recipient*> recipients = Waiting(Kind::kLocal);
  MailboxCopies copies(mail_->OpenContent().get(),
                       {.name = text::Format("%I64u.%s.%s", seconds, mail_->id(), sys::HostName()),
                        .head = "Return-Path: " + (sender == "<>" ? sender : "<" + sender + ">") + "\r\n"},
                       ssize(recipients) == Unfinished() ? rules_.copies.CoverMailboxes(mail_->id()) : 0);
  const bool is_strangers =
      !queued_.is_own && !rules_.callbacks.hands_on(mail_->record().properties.Text(kConnectionAddress));
  for (Recipient* const recipient : recipients) {
    const std::string address = recipient->Address();
    const auto store = [&] {
      const HRESULT result = copies.Store(address, folder);
      return SUCCEEDED(result) ? Answer{Answer::kTaken, place}
                               : Answer{Answer::kLater, text::ToUtf8(sys::ErrorText(DWORD(result)))};
    };
    KnownRecipients& known = rules_.known_recipients;
    Settle(recipient, is_strangers ? known.Store(address, store) : store());
  }
}

// The stage for the server that is to get the mail now, if there is one. The mail is saved for it; who cannot keep in
// mind what went out must not send it.
std::optional<Stage> Delivery::PrepareTransfer() {
  const std::vector<Recipient*> leaving = rules_.next_hop.exists() ? Waiting(Kind::kRemote) : std::vector<Recipient*>();
  const bool all_leave = ssize(leaving) == Unfinished();
  const bool is_for_mail_server = rules_.mail_server.exists() && !Waiting(Kind::kLocal).empty();
  if (!all_leave && !leaving.empty()) {
    SplitOff(leaving);
  } else if (all_leave || is_for_mail_server) {
    Save();
  }
  if (all_leave) return Stage::kNextHop;
  return is_for_mail_server ? std::optional(Stage::kMailServer) : std::nullopt;
}

// The copy that leaves becomes a mail of its own, so that neither its event nor its server concerns those who stay.
// Both are saved.
void Delivery::SplitOff(const std::vector<Recipient*>& leaving) {
  MailRecord record = mail_->record();
  for (Recipient& recipient : record.recipients) recipient.is_done = true;
  for (Recipient* const recipient : leaving) {
    record.recipients[recipient - mail_->record().recipients.data()].is_done = false;
    recipient->is_done = true;
  }
  NewMail text(rules_.folder);
  ReadInPieces(mail_->OpenContent().get(), [&](std::string_view piece) { text.Write(piece); });
  const com::Ptr<Mail> copy = text.FinishWith(std::move(record));
  copy->Save();
  rules_.plan(*copy);
  for (const Recipient* const recipient : leaving) queued_.unsaved_deliveries.insert(recipient->Address());
  Tell("its copy for other places is %s", copy->id());
  Save();
}

void Delivery::SendToMailServer() {
  std::string folder = mail_->record().mailbox_folder;
  FieldChanges changes = {.removed = {kFolderField}};
  if (constexpr std::string_view kField = kJunkField; folder.empty() && mail_->IsJunk()) {
    changes = {kJunkField, {kFolderField, kField.substr(0, kField.find(':'))}};
  }
  std::ranges::replace(folder, '\\', '/');
  if (!folder.empty()) changes.added += text::Format("%s: %s\r\n", kFolderField, folder);
  Transfer(rules_.mail_server, Waiting(Kind::kLocal), changes);
}

// For all at once: a server that gets a mail in groups sends it twice to whoever is behind addresses of two, such as
// the one that gets a copy of each mail. It may take a hundred at a time, though, or hang up at one of them or after
// some refusals: as long as it decides about some, it gets the mail again for the others. When it hangs up once more,
// at another one, it gets no more at a time than it has heard before that.
void Delivery::Transfer(RemoteServer& server, std::vector<Recipient*> recipients, const FieldChanges& changes) {
  if (recipients.empty()) return;
  if (!may_begin_) {
    const std::optional<std::string> refusal = server.Refusal(queued_.own_sender);
    for (Recipient* const recipient : recipients) {
      if (refusal) Settle(recipient, {Answer::kLater, *refusal});
    }
    return;
  }
  OutgoingMail outgoing = {.id = mail_->id(),
                           .sender = mail_->Sender(),
                           .recipients = {},
                           .text = MakeOutgoingText(mail_->OpenContent().get(), changes),
                           // Beside strangers, who have no pace, he would come last.
                           .own_sender = &server == &rules_.next_hop ? queued_.own_sender : "",
                           .is_first_try = queued_.pause == 0};
  size_t most = recipients.size();
  for (bool has_hung_up = false; !recipients.empty();) {
    const size_t count = std::min(most, recipients.size());
    outgoing.recipients.clear();
    for (size_t i = 0; i < count; ++i) outgoing.recipients.push_back(recipients[i]->Address());
    conversation_.reset();
    const auto [answers, is_slow, conversation] = server.Transfer(outgoing);
    conversation_ = conversation;
    const auto has = [&](Answer::Kind kind) { return std::ranges::count(answers, kind, &Answer::kind) > 0; };
    const size_t end = std::ranges::find(answers, Answer::kNone, &Answer::kind) - answers.begin();
    bool goes_on = has(Answer::kTaken) || has(Answer::kRefused);
    if (!goes_on && end < count) {
      goes_on = !has_hung_up || end > 0;
      if (std::exchange(has_hung_up, true)) most = end;
    }
    std::vector<Recipient*> others(recipients.begin() + ssize_t(count), recipients.end());
    for (size_t i = 0; i < count; ++i) {
      if (goes_on && !is_slow && answers[i].kind == Answer::kLater && answers[i].is_for_recipient) {
        others.push_back(recipients[i]);
        continue;
      }
      if (&server == &rules_.mail_server) NoteExistence(*recipients[i], answers[i]);
      Settle(recipients[i], answers[i]);
      if (HasEnough(answers[i])) first_pause_ = kFirstPauseOfServer;
      queued_.may_have_arrived |= answers[i].may_have_text;
    }
    if (has(Answer::kTaken)) queued_.pause = 0;  // so the others are soon tried again
    if (!goes_on || is_slow) return;
    recipients = std::move(others);
    if (!recipients.empty()) Save();  // nobody gets it again because of what happens to the others
  }
}

void Delivery::NoteExistence(const Recipient& recipient, const Answer& answer) const {
  if (answer.kind == Answer::kTaken) {
    // A list for insiders takes mail of an own sender, wherever he is.
    rules_.known_recipients.seen().Note(recipient.Address(),
                                        IsFromStranger() && !rules_.callbacks.is_local(mail_->Sender()));
  } else if (answer.kind == Answer::kRefused && answer.is_for_recipient) {
    rules_.known_recipients.seen().NoteRefusal(recipient.Address(), IsAboutName(answer));
  }
}

void Delivery::Settle(Recipient* recipient, const Answer& answer) {
  std::string_view outcome = "not yet delivered to";
  if (answer.kind == Answer::kTaken) {
    outcome = "delivered to";
    recipient->is_done = true;
    queued_.unsaved_deliveries.insert(recipient->Address());
  } else if (answer.kind == Answer::kRefused || (answer.kind != Answer::kStopped && IsTooOld())) {
    outcome = "cannot be delivered to";
    recipient->failure = answer.text;
  } else if (answer.text == recipient->last_answer) {
    return;  // people need to hear once why it waits, and not for days
  } else if (answer.kind != Answer::kStopped) {
    recipient->last_answer = answer.text;
  }
  outcomes_[{outcome, answer.text}].push_back(recipient->Address());
}

// Each recipient may have another one, and one mail must not fill the journal.
void Delivery::TellOutcomes() {
  size_t told = 0, others = 0;
  for (const auto& [outcome, recipients] : std::exchange(outcomes_, {})) {
    ++told <= kMostNamed ? Tell("%s %s: %s", outcome.first, NameSome(recipients), outcome.second)
                         : void(others += recipients.size());
  }
  if (others > 0) Tell("%lu more recipients have got other answers", DWORD(others));
}

// Whether it is fetched mail that others have got, or still may. Who is no longer among its recipients, such as a
// mailing list, has it.
bool Delivery::MayReachOthers() const {
  const MailRecord& record = mail_->record();
  DWORD receivers = 0;
  record.properties.GetNumber(kFetchedFor, &receivers);
  return receivers > std::ranges::count_if(record.recipients, [](const auto& each) { return !each.failure.empty(); });
}

// A stranger can have put any sender on his mail, who would get reports on mail that he never sent.
bool Delivery::MayHear() {
  if (mail_->Sender() == "<>" || MayReachOthers()) return false;
  if (!IsFromStranger()) return true;
  const Properties& properties = mail_->record().properties;
  const Bringer bringer = {properties.Text(kConnectionAddress), properties.Text(kHeloDomain), mail_->Sender()};
  const sys::LongWait name_servers;
  const Vouched vouched = rules_.callbacks.vouches(bringer, HeaderOf(*mail_));
  return vouched == Vouched::kYes || (vouched == Vouched::kUnknown && rules_.parties.MayReport(mail_->id()));
}

// Should it fail, the next attempt has only this to do.
void Delivery::ReportFailures() {
  std::vector<Recipient*> reported, silent;
  for (Recipient& recipient : mail_->record().recipients) {
    if (recipient.is_done || recipient.failure.empty()) continue;
    // Only own users can write to a handler, and have to hear that it took no command.
    (WantsNoReport(recipient) && !recipient.is_for_handler ? silent : reported).push_back(&recipient);
  }
  const HRESULT result = com::Guard([&] {
    if (!reported.empty() && !MayHear()) std::ranges::move(std::exchange(reported, {}), std::back_inserter(silent));
    if (!silent.empty()) KeepAsBadMail(silent);
    if (!reported.empty()) ReportToSender(reported);
    return S_OK;
  });
  if (FAILED(result)) Tell("its failure cannot be reported yet: %S", sys::ErrorText(DWORD(result)));
}

void Delivery::ReportToSender(const std::vector<Recipient*>& failed) {
  const bool is_for_own_user = !IsFromStranger() && rules_.callbacks.is_local(mail_->Sender());
  com::Ptr<Mail> report = MakeFailureReport(rules_.folder, *mail_, failed, is_for_own_user);
  Tell("its sender %s gets the report %s", mail_->Sender(), report->id());
  rules_.accept(std::move(report));
  for (Recipient* const recipient : failed) recipient->is_done = true;
}

// In the form of the pickup folder, so that it can be sent again.
void Delivery::KeepAsBadMail(const std::vector<Recipient*>& failed) {
  const std::string folder = BadMailFolder();
  // Other recipients may fail later, and get another file.
  const size_t first = failed.front() - mail_->record().recipients.data();
  const std::string path = sys::JoinPath(folder, text::Format("%s.%lu.eml", mail_->id(), DWORD(first)));
  Envelope envelope = {.sender = mail_->Sender(),
                       .receivers = {},
                       .mailbox_folder = mail_->record().mailbox_folder,
                       .is_junk = mail_->IsJunk(),
                       .is_unwanted = WantsNoReport(*failed.front()) || MayReachOthers()};
  for (const Recipient* recipient : failed) envelope.receivers.push_back(recipient->Address());
  MailFile file;
  com::CheckSystem(sys::MakeLastingFolder(folder));
  com::Check(file.Write(folder, 0600, EnvelopeText(envelope), mail_->OpenContent().get()));
  com::Check(file.TakePlace(path, true));
  for (Recipient* const recipient : failed) recipient->is_done = true;
  queued_.room = 0;  // for nothing of it gets free
  Tell("kept as %s, for nobody gets a report", path);
}

}  // namespace smtp
