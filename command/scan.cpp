#include "command/scan.h"

#include <cstdio>
#include <filesystem>

#include "command/journey.h"
#include "command/mail_origin.h"
#include "command/own_domains.h"
#include "command/product.h"
#include "command/robot_mail.h"
#include "platform/com/error.h"
#include "platform/smtp/service.h"
#include "platform/smtp/service/fire_events.h"
#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/system/product_key.h"
#include "platform/text/convert.h"
#include "sinks/sinks.h"

namespace {

constexpr size_t kPiece = 64 * 1024;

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

}  // namespace

int ScanMail(const ScanRequest& request) {
  const std::u16string product = sys::ProductKey();
  const smtp::EventHandlers handlers = smtp::LoadEventHandlers(product + kEventBindings, Complain);
  const smtp::Origin origin = OriginOf(request);
  const OwnDomains domains(Complain);
  const RobotAddress robot(Complain);
  const ThrowawayQueue queue;
  const com::Ptr<smtp::Mail> mail = queue.Receive(request.file, origin);
  mail->record().properties.PutNumber(smtp::kIsTrial, 1);
  Journey journey(
      mail, [&](std::string_view address) { return domains.Has(address); },
      [&](std::string_view address) { return robot.Is(address); });

  SmtpDataAnswer answer = SmtpDataAnswer::kAccept;
  if (handlers.data) {
    journey.Pass(kSourceEndOfData, "While the sender waits",
                 [&](smtp::Mail* mail) { answer = smtp::FireDataEvent(handlers, mail, Complain); });
  }
  if (answer != SmtpDataAnswer::kAccept) {
    std::puts(answer == SmtpDataAnswer::kDelay
                  ? "It would not be accepted yet: its sender is asked to send it again later."
                  : "It would be refused, and its sender told so.");
    return 0;
  }

  bool is_scanned = false;
  if (handlers.submission) {
    is_scanned = journey.Pass(kSourceSubmission, "After it was accepted",
                              [&](smtp::Mail* mail) { smtp::FireSubmissionEvent(handlers, mail, Complain); });
  } else {
    std::puts("After it was accepted: not scanned, for no filter is configured.");
  }
  if (handlers.outbound && journey.LeavesThisServer()) {
    journey.Pass(kSourceOutbound, "Before it leaves",
                 [&](smtp::Mail* mail) { smtp::FireOutboundEvent(handlers, mail, Complain); });
  }
  journey.SayWhereItEnds(smtp::ReadServiceSettings(product + u"\\Smtp"));
  if (!request.save_as.empty()) journey.SaveAs(request.save_as);
  return is_scanned ? 0 : 1;
}
