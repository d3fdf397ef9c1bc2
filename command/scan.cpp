#include "command/scan.h"

#include <cstdio>
#include <filesystem>

#include "command/engine_verdict.h"
#include "command/mail_origin.h"
#include "command/own_domains.h"
#include "command/product.h"
#include "command/scan_mark.h"
#include "platform/com/error.h"
#include "platform/smtp/service.h"
#include "platform/smtp/service/fire_events.h"
#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"
#include "scanhost/scanhost.h"
#include "sinks/sinks.h"

namespace {

constexpr DWORD kFirstJunkLevel = 5;
constexpr DWORD kLastJunkLevel = 14;
constexpr DWORD kTrusted = 0xFFFFFFFF;
constexpr size_t kPiece = 64 * 1024;

template <class... T>
void Say(std::string_view format, const T&... values) {
  std::puts(text::Format(format, values...).c_str());
}

void Complain(std::string_view line) {
  std::fputs((std::string(line) + "\n").c_str(), stderr);
}

// A queue of its own, so that a service that runs never sees the mail.
class ThrowawayQueue {
 public:
  ThrowawayQueue() : folder_(sys::JoinPath(sys::TempFolder(), "scan-" + text::ToUtf8(sys::GuidText(sys::NewGuid())))) {
    if (!sys::MakeFolder(folder_)) throw _com_error(HRESULT_FROM_WIN32(sys::LastError()));
  }
  ~ThrowawayQueue() {
    std::error_code stays;
    std::filesystem::remove_all(folder_, stays);
  }
  ThrowawayQueue(const ThrowawayQueue&) = delete;
  ThrowawayQueue& operator=(const ThrowawayQueue&) = delete;

  com::Ptr<smtp::Mail> Receive(const std::string& path, const smtp::Origin& origin) const {
    smtp::NewMail arriving(folder_);
    arriving.Write(smtp::ReceivedField(origin, "ESMTP", arriving.id()));
    sys::File file;
    std::string piece(kPiece, '\0');
    std::optional<size_t> size;
    if (!file.Open(path, {})) throw _com_error(HRESULT_FROM_WIN32(sys::LastError()));
    while ((size = file.Read(piece.data(), piece.size())).value_or(0) > 0) arriving.Write({piece.data(), *size});
    if (!size) throw _com_error(HRESULT_FROM_WIN32(sys::LastError()));
    return arriving.Finish(origin);
  }

 private:
  const std::string folder_;
};

std::string UniqueIdOf(smtp::Mail* mail) {
  DWORD id = 0;
  char16_t text[64] = {};
  com::Check(mail->AllocPropIDRange(UniqueEmailIdRange, 1, &id));
  mail->GetStringW(id, std::size(text), text);
  return text::ToUtf8(text);
}

std::string Join(const std::vector<std::string>& texts) {
  std::string joined;
  for (const std::string& text : texts) joined.append(joined.empty() ? "" : ", ").append(text);
  return joined;
}

// A mail on its way, and what is said about each of its stations.
class Journey {
 public:
  explicit Journey(com::Ptr<smtp::Mail> mail) : mail_(std::move(mail)) {}

  // Runs an event and tells what it brought. False when the mail was not scanned.
  template <class Fire>
  bool Pass(EngineId source, std::string_view moment, Fire fire) {
    const std::string content = mail_->ContentPath();
    const std::u16string subject = SubjectOf(content);
    const DWORD level = mail_->SpamLevel();
    ForgetScan(mail_.get());
    fire(mail_.get());
    const std::optional<ScanMark> scan = ReadScanMark(mail_.get(), source);
    if (!scan || FAILED(scan->result)) {
      Say("%s: not scanned, for %s.", moment, scan ? WhyNotScanned(source, scan->result) : "there was nothing to scan");
      return false;
    }
    std::string verdict = FindVerdict(source, UniqueIdOf(mail_.get()));
    if (!verdict.empty()) verdict[0] = text::ToLowerAscii(verdict[0]);
    std::string changes;
    const std::u16string new_subject = SubjectOf(mail_->ContentPath());
    if (new_subject != subject) {
      changes = text::Format(" The subject was changed to \"%S\".", new_subject);
    } else if (scan->flags & kScanModified) {
      changes = " The mail was changed.";
    }
    if (mail_->SpamLevel() != level) changes += DescribeLevel();
    if (verdict.empty()) verdict = changes.empty() && !(scan->flags & kScanDelete) ? "nothing found" : "scanned";
    Say("%s: %s.%s", moment, verdict, changes);
    return true;
  }

  void SayWhereItGoes(const smtp::IsLocal& is_local, const std::string& next_hop) const {
    if (mail_->IsRemoved()) return Say("It would not be delivered: it was taken out of the queue.");
    std::vector<std::string> here, elsewhere;
    for (const smtp::Recipient& recipient : mail_->record().recipients) {
      (is_local(recipient.Address()) ? here : elsewhere).push_back(recipient.Address());
    }
    const DWORD level = mail_->SpamLevel();
    const bool is_junk = level >= kFirstJunkLevel && level <= kLastJunkLevel;
    if (!here.empty()) Say("It would be delivered to %s%s.", Join(here), is_junk ? ", folder Junk" : "");
    if (elsewhere.empty()) return;
    if (next_hop.empty()) return Say("It would not be sent to %s: no next hop is set.", Join(elsewhere));
    Say("It would be sent to %s by %s.", Join(elsewhere), next_hop);
  }

  bool HasRecipientElsewhere(const smtp::IsLocal& is_local) const {
    const std::vector<smtp::Recipient>& recipients = mail_->record().recipients;
    return !mail_->IsRemoved() &&
           !std::all_of(recipients.begin(), recipients.end(),
                        [&](const smtp::Recipient& recipient) { return is_local(recipient.Address()); });
  }

  void SaveAs(const std::string& file) const {
    std::error_code error;
    std::filesystem::copy_file(mail_->ContentPath(), file, std::filesystem::copy_options::overwrite_existing, error);
    if (error) throw std::runtime_error(file + " cannot be written: " + error.message());
  }
  bool is_removed() const { return mail_->IsRemoved(); }

 private:
  std::string DescribeLevel() const {
    const DWORD level = mail_->SpamLevel();
    return level == kTrusted ? " It counts as trusted." : text::Format(" Spam level %lu.", level);
  }

  const com::Ptr<smtp::Mail> mail_;
};

}  // namespace

int ScanMail(const ScanRequest& request) {
  const std::u16string product = ProductKey();
  const smtp::EventHandlers handlers = smtp::LoadEventHandlers(product + kEventBindings, Complain);
  const std::string next_hop = smtp::ReadServiceSettings(product + u"\\Smtp").next_hop;
  const smtp::Origin origin = OriginOf(request);
  Say("From %s to %s, connected from %s", origin.sender.empty() ? "<>" : origin.sender, Join(origin.recipients),
      *origin.client_address);
  const OwnDomains domains(Complain);
  const auto is_local = [&](std::string_view address) { return domains.Has(address); };
  const ThrowawayQueue queue;
  Journey journey(queue.Receive(request.file, origin));

  SmtpDataAnswer answer = SmtpDataAnswer::kAccept;
  if (handlers.data) {
    journey.Pass(kSourceEndOfData, "While the sender waits",
                 [&](smtp::Mail* mail) { answer = smtp::FireDataEvent(handlers, mail, Complain); });
  }
  if (answer != SmtpDataAnswer::kAccept) {
    Say(answer == SmtpDataAnswer::kReject
            ? "It would be refused, and its sender told so."
            : "It would not be accepted yet: its sender is asked to send it again later.");
    return 0;
  }

  bool is_scanned = false;
  if (handlers.submission) {
    is_scanned = journey.Pass(kSourceSubmission, "After it was accepted",
                              [&](smtp::Mail* mail) { smtp::FireSubmissionEvent(handlers, mail, Complain); });
  } else {
    Say("After it was accepted: not scanned, for no filter is configured.");
  }
  if (handlers.outbound && journey.HasRecipientElsewhere(is_local)) {
    journey.Pass(kSourceOutbound, "Before it leaves",
                 [&](smtp::Mail* mail) { smtp::FireOutboundEvent(handlers, mail, Complain); });
  }
  journey.SayWhereItGoes(is_local, next_hop);
  if (!request.save_as.empty()) {
    journey.is_removed() ? Say("%s was not written.", request.save_as) : journey.SaveAs(request.save_as);
  }
  return is_scanned ? 0 : 1;
}
