#include "platform/smtp/service/delivery.h"

#include "platform/com/stream.h"
#include "platform/smtp/mail_file.h"
#include "platform/smtp/mailbox.h"
#include "platform/smtp/pickup.h"
#include "platform/smtp/service/failure.h"
#include "platform/smtp/service/fire_events.h"
#include "platform/system/clock.h"
#include "platform/system/installation.h"
#include "platform/system/machine.h"
#include "platform/system/path.h"
#include "platform/system/successor.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

namespace smtp {
namespace {

constexpr ULONGLONG kSecond = 10'000'000;  // of a file time
constexpr ULONGLONG kLongestWait = 2 * 24 * 60 * 60 * kSecond;
constexpr DWORD kFirstInterval = 5 * 60;  // in seconds; each next one is twice as long
constexpr DWORD kLongestInterval = 4 * 60 * 60;

constexpr char kJunkFolder[] = "Junk";

text::FileTime ArrivalOf(const MailRecord& record) {
  text::FileTime time = 0;
  record.properties.Get(kArrivalTime, sizeof time, nullptr, &time);
  return time;
}

com::Ptr<IStream> OpenContent(const Mail& mail) {
  com::Ptr<IStream> content;
  com::Check(com::OpenFileStream(mail.ContentPath(), {}, &content));
  return content;
}

}  // namespace

Delivery::Delivery(const DeliveryRules& rules, const std::string& id)
    : rules_(rules), mail_(com::Make<Mail>(rules.folder, id)) {}

template <class... T>
void Delivery::Tell(std::string_view format, const T&... values) const {
  rules_.journal(mail_->id() + ": " + text::Format(format, values...));
}

std::optional<DWORD> Delivery::Run() {
  Submit();
  if (!IsOver()) DeliverHere();
  if (!IsOver()) SendOut();
  ReportFailures();
  if (IsOver()) {
    mail_->Remove();
    return std::nullopt;
  }
  const DWORD attempt = mail_->record().attempts++;
  mail_->Save();
  const DWORD interval = std::min(kFirstInterval << std::min<DWORD>(attempt, 8), kLongestInterval);
  Tell("the next attempt is in %lu minutes", interval / 60);
  return interval;
}

bool Delivery::IsOver() const {
  const std::vector<Recipient>& recipients = mail_->record().recipients;
  return mail_->IsRemoved() || std::all_of(recipients.begin(), recipients.end(),
                                           [](const Recipient& recipient) { return recipient.is_done; });
}

bool Delivery::IsTooOld() const {
  return sys::Now() > ArrivalOf(mail_->record()) + kLongestWait;
}

std::vector<Recipient*> Delivery::Waiting(bool is_local) {
  std::vector<Recipient*> waiting;
  for (Recipient& recipient : mail_->record().recipients) {
    const bool is_waiting = !recipient.is_done && recipient.failure.empty();
    if (is_waiting && rules_.is_local(recipient.Address()) == is_local) waiting.push_back(&recipient);
  }
  return waiting;
}

void Delivery::Submit() {
  if (mail_->record().is_submitted || !rules_.handlers.submission) return;
  FireSubmissionEvent(rules_.handlers, mail_.get(), rules_.journal);
  if (IsOver()) {
    Tell("taken out of the queue by its handler");
  } else {
    mail_->record().is_submitted = true;
    mail_->Save();
  }
}

void Delivery::DeliverHere() {
  const std::vector<Recipient*> recipients = Waiting(true);
  if (recipients.empty()) return;
  const std::string folder = mail_->IsJunk() ? kJunkFolder : "";
  const com::Ptr<IStream> content = OpenContent(*mail_);
  for (Recipient* const recipient : recipients) DeliverTo(recipient, content.get(), folder);
}

// A delivery that is repeated after a crash replaces the first copy: the mailbox belongs to the recipient, and the name
// to the mail.
void Delivery::DeliverTo(Recipient* recipient, IStream* content, const std::string& folder) {
  const ULONGLONG seconds = (ArrivalOf(mail_->record()) - sys::FileTimeOf(0, 0)) / kSecond;
  const std::string sender = mail_->Sender();
  const MailboxFile file = {.name = text::Format("%I64u.%s.%s", seconds, mail_->id(), sys::HostName()),
                            .head = "Return-Path: " + (sender == "<>" ? sender : "<" + sender + ">") + "\r\n"};
  const HRESULT result = StoreInMailbox(recipient->Address(), folder, content, file);
  const Answer::Kind kind = SUCCEEDED(result) ? Answer::kTaken : Answer::kLater;
  const std::string place = folder.empty() ? "its mailbox" : "its folder " + folder;
  Settle(recipient, {kind, kind == Answer::kTaken ? place : text::ToUtf8(sys::ErrorText(DWORD(result)))});
}

void Delivery::SendOut() {
  if (Waiting(false).empty()) return;
  if (rules_.next_hop.exists()) {
    FireOutboundEvent(rules_.handlers, mail_.get(), rules_.journal);
    if (IsOver()) return Tell("taken out of the queue by its handler");
    // Who cannot keep in mind what went out must not send it.
    mail_->Save();
  }
  // A handler may have added someone who can be reached in other ways only.
  for (Recipient* const recipient : Waiting(false)) {
    if (recipient->Address().empty()) Settle(recipient, {Answer::kRefused, "the recipient has no SMTP address"});
  }
  const std::vector<Recipient*> recipients = Waiting(false);
  if (recipients.empty()) return;
  std::vector<std::string> addresses;
  for (const Recipient* recipient : recipients) addresses.push_back(recipient->Address());
  const std::vector<Answer> answers = rules_.next_hop.exists()
                                          ? rules_.next_hop.Transfer(mail_->Sender(), addresses, mail_->ContentPath())
                                          : std::vector(addresses.size(), Answer{Answer::kLater, "no next hop is set"});
  for (size_t i = 0; i < recipients.size(); ++i) Settle(recipients[i], answers[i]);
}

void Delivery::Settle(Recipient* recipient, const Answer& answer) {
  if (answer.kind == Answer::kTaken) {
    recipient->is_done = true;
    Tell("delivered to %s: %s", recipient->Address(), answer.text);
  } else if (answer.kind == Answer::kLater && !IsTooOld()) {
    Tell("not yet delivered to %s: %s", recipient->Address(), answer.text);
  } else {
    recipient->failure = answer.text;
    Tell("cannot be delivered to %s: %s", recipient->Address(), answer.text);
  }
}

// Should it fail, the next attempt has only this to do.
void Delivery::ReportFailures() {
  std::vector<Recipient*> reported, silent;
  for (Recipient& recipient : mail_->record().recipients) {
    if (recipient.is_done || recipient.failure.empty()) continue;
    DWORD flags = 0;
    recipient.properties.GetNumber(kRecipientFlags, &flags);
    const bool is_silent = (flags & kNotifyNever) || mail_->Sender() == "<>";
    (is_silent ? silent : reported).push_back(&recipient);
  }
  const HRESULT result = com::Guard([&] {
    if (!silent.empty()) KeepAsBadMail(silent);
    if (!reported.empty()) ReportToSender(reported);
    return S_OK;
  });
  if (FAILED(result)) Tell("its failure cannot be reported yet: %S", sys::ErrorText(DWORD(result)));
}

void Delivery::ReportToSender(const std::vector<Recipient*>& failed) {
  com::Ptr<Mail> report = MakeFailureReport(rules_.folder, *mail_, failed);
  Tell("its sender %s gets the report %s", mail_->Sender(), report->id());
  rules_.accept(std::move(report));
  for (Recipient* const recipient : failed) recipient->is_done = true;
}

// In the form of the pickup folder, so that it can be sent again.
void Delivery::KeepAsBadMail(const std::vector<Recipient*>& failed) {
  const std::string folder = sys::JoinPath(sys::InstallationFolder(), "badmail");
  // Each attempt may add a file.
  const std::string path = sys::JoinPath(folder, text::Format("%s.%lu.eml", mail_->id(), mail_->record().attempts));
  Envelope envelope = {.sender = mail_->Sender(), .receivers = {}};
  for (const Recipient* recipient : failed) envelope.receivers.push_back(recipient->Address());
  MailFile file;
  Check(sys::MakeLastingFolder(folder));
  com::Check(file.Write(folder, 0600, EnvelopeText(envelope), OpenContent(*mail_).get()));
  com::Check(file.TakePlace(path, true));
  for (Recipient* const recipient : failed) recipient->is_done = true;
  Tell("kept as %s, for nobody can get a report", path);
}

}  // namespace smtp
