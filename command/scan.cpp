/*
 * Runs one mail file through the configured event handlers and tells the outcome. ThrowawayQueue
 * turns the file into a mail, and a Journey passes that same mail to the handlers in turn: end of
 * data, submission, outbound. What an earlier handler decides steers the later steps: a refused
 * mail still goes to the submission handler, but not to the outbound one. At the end come the
 * mail's fate, a copy if one was asked for, and what the journal knows of an earlier arrival.
 */
#include "command/scan.h"

#include <cstdio>
#include <filesystem>

#include "command/journal_lines.h"
#include "command/journey.h"
#include "command/mail_origin.h"
#include "command/output.h"
#include "command/own_domains.h"
#include "command/product.h"
#include "command/robot_mail.h"
#include "command/start_check.h"
#include "platform/com/error.h"
#include "platform/smtp/service.h"
#include "platform/smtp/service/fire_events.h"
#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/system/product_key.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"
#include "sinks/sinks.h"

namespace {

constexpr size_t kPiece = 64 * 1024;

void Complain(std::string_view line) {
  std::fputs((std::string(line) + "\n").c_str(), stderr);
}

// A queue of its own, so that a service that runs never sees the mail.
class ThrowawayQueue {
 public:
  // The new GUID in the name keeps scans that run at the same time out of each other's folder.
  ThrowawayQueue() : folder_(sys::JoinPath(sys::TempFolder(), "scan-" + text::ToUtf8(sys::GuidText(sys::NewGuid())))) {
    if (!sys::MakeFolder(folder_)) throw _com_error(HRESULT_FROM_WIN32(sys::LastError()));
  }
  ~ThrowawayQueue() {
    // With an error_code remove_all reports a failure there and doesn't throw, as a destructor
    // must not; what can't be removed stays.
    std::error_code stays;
    std::filesystem::remove_all(folder_, stays);
  }
  // Two copies would both remove the same folder.
  ThrowawayQueue(const ThrowawayQueue&) = delete;
  ThrowawayQueue& operator=(const ThrowawayQueue&) = delete;

  // Builds the mail as if it had just arrived: first a Received field for the given origin, then
  // the file's bytes from `start` to its end.
  com::Ptr<smtp::Mail> Receive(const std::string& path, const smtp::Origin& origin, size_t start) const {
    smtp::NewMail arriving(folder_);
    arriving.Write(smtp::ReceivedField(origin, "ESMTP", arriving.id()));
    sys::File file;
    std::string piece(kPiece, '\0');
    // Has no value when a read fails, and 0 at the end of the file. The loop stops at both, and
    // the check after it tells them apart, so that a mail cut short by an error isn't scanned as
    // if it were whole.
    std::optional<size_t> size;
    if (!file.Open(path, {}) || !file.Seek(LONGLONG(start), SEEK_SET))
      throw _com_error(HRESULT_FROM_WIN32(sys::LastError()));
    while ((size = file.Read(piece.data(), piece.size())).value_or(0) > 0) arriving.Write({piece.data(), *size});
    if (!size) throw _com_error(HRESULT_FROM_WIN32(sys::LastError()));
    return arriving.Finish(origin);
  }

 private:
  const std::string folder_;
};

// When the mail was here before.
void SayWhatHappened(const MailOrigin& origin) {
  if (origin.earlier_id.empty()) return;
  const std::vector<std::string> lines = JournalLines(origin.earlier_id, origin.earlier_time);
  if (!lines.empty()) Say("When it came, this happened:");
  for (const std::string& line : lines) Say("  " + line);
}

}  // namespace

int ScanMail(const ScanRequest& request) {
  TellOfScoringFaults(Complain);
  const std::u16string product = sys::ProductKey();
  const smtp::EventHandlers handlers = smtp::LoadEventHandlers(product + kEventBindings, Complain);
  const MailOrigin origin = OriginOf(request);
  const OwnDomains domains(Complain);
  const RobotAddress robot(Complain);
  // Declared before the mail, so that on leaving the function the mail is let go first and its
  // folder is removed afterwards.
  const ThrowawayQueue queue;
  const com::Ptr<smtp::Mail> mail = queue.Receive(request.file, origin.origin, origin.start);
  // Has to be set before the first handler gets the mail.
  mail->record().properties.PutNumber(smtp::kIsTrial, 1);
  Journey journey(
      mail, [&](std::string_view address) { return domains.Has(address); },
      [&](std::string_view address) { return robot.Is(address); });

  // Without a handler for the end of data this stays kAccept, and the mail counts as accepted. A
  // delay is no refusal either: the mail goes on as if it had been sent again.
  SmtpDataAnswer answer = SmtpDataAnswer::kAccept;
  if (handlers.data) {
    journey.Pass(kSourceEndOfData, "While the sender waits",
                 [&](smtp::Mail* mail) { answer = smtp::FireDataEvent(handlers, mail, Complain); });
  }

  // Whatever was found so far, the other filters are asked too.
  const bool is_refused = answer != SmtpDataAnswer::kAccept && answer != SmtpDataAnswer::kDelay;
  const char* const moment = is_refused ? "Had it been accepted" : "After it was accepted";
  bool is_scanned = false, waits = false;
  if (handlers.submission) {
    is_scanned = journey.Pass(kSourceSubmission, moment,
                              [&](smtp::Mail* mail) { waits = !smtp::FireSubmissionEvent(handlers, mail, Complain); });
  } else {
    Say(text::Format("%s: not scanned, for no filter is configured.", moment));
  }
  // Mail that is refused, has to wait or stays on this server never gets to the outbound handler.
  // That handler can itself make the mail wait, so `waits` is read once more below.
  if (handlers.outbound && !is_refused && !waits && journey.LeavesThisServer()) {
    journey.Pass(kSourceOutbound, "Before it leaves",
                 [&](smtp::Mail* mail) { waits = !smtp::FireOutboundEvent(handlers, mail, Complain); });
  }
  if (is_refused) {
    Say("It would be refused, and its sender told so.");
  } else {
    if (answer == SmtpDataAnswer::kDelay) Say("At first its sender would be asked to send it again later.");
    if (waits) {
      Say("It would wait in the queue until the filters can judge it.");
    } else {
      journey.SayWhereItEnds(smtp::ReadServiceSettings(product + u"\\Smtp"));
    }
    // A mail that would wait is saved too, as it stands at this point; a refused one isn't.
    if (!request.save_as.empty()) journey.SaveAs(request.save_as);
  }
  SayWhatHappened(origin);
  // A refusal counts as a scan, for the filters at the end of data have judged the mail. So 1
  // means that it was accepted and its submission brought no scan, for instance because no handler
  // is configured.
  return is_scanned || is_refused ? 0 : 1;
}
