// The data sink: a mail has arrived, and its sender still waits for an answer. The scan may refuse or delay the mail.
// Whatever else it finds is left to the scan after the mail was accepted, so the mail itself stays as it is. While no
// filter would refuse or delay any mail, only a few a second are scanned here. They tell when that changes.
#include "mta/deeds.h"
#include "mta/mta.h"
#include "platform/com/error.h"
#include "platform/system/clock.h"
#include "sinks/exports.h"
#include "sinks/sinks.h"

namespace sinks {

const SinkTraits kTraits = {
    .class_id = CLSID_DataSink,
    .source_id = kSourceEndOfData,
    .library = u"datasink.dll",
    .log_source = u"DataSink",
    .archive_folder = "",
};

namespace {

SmtpDataAnswer RefusalFor(const std::u16string& deeds) {
  const std::vector<Deed> all = ReadDeeds(deeds);
  const bool is_unknown = std::ranges::any_of(all, [](const Deed& deed) { return deed.actions & kUnknownRecipient; });
  return is_unknown ? SmtpDataAnswer::kUnknownRecipient : SmtpDataAnswer::kReject;
}

constexpr DWORD kMillisecondsWithoutScan = 200;

class CSink final : public SinkObject<ISmtpDataSink> {
 public:
  CSink() : SinkObject(kTraits) {}

  HRESULT OnMessageData(IMailMsgProperties* item, SmtpDataAnswer* answer) override {
    if (!item || !answer) return E_POINTER;
    return com::Guard([&] {
      const MailEvent event(item);
      const DWORD now = sys::TickCount();
      if (!event.is_trial && turns_none_away_ && now - last_scan_ < kMillisecondsWithoutScan) return S_OK;
      last_scan_ = now;
      LogInfo(u"[%ld] New Message: %s", event.number, event.ShownMessageId());
      const Connection connection = ReadConnection(event);
      const std::optional<Scan> scan = ScanMail(event, &connection);
      turns_none_away_ = scan && SUCCEEDED(scan->result) && scan->flags & kScanTurnsNoneAway;
      if (!scan || FAILED(scan->result)) return S_OK;
      if (scan->flags & kScanReject) {
        *answer = RefusalFor(scan->deeds);
      } else if (scan->flags & kScanDelay) {
        *answer = SmtpDataAnswer::kDelay;
      }
      LogInfo(u"[%ld] Finished Message: %s", event.number, event.ShownMessageId());
      return S_OK;
    });
  }

 private:
  std::atomic<bool> turns_none_away_ = false;  // as the last scan has said
  std::atomic<DWORD> last_scan_ = 0;           // when it began
};

}  // namespace

const com::ClassEntry kClass = {.id = CLSID_DataSink,
                                .name = u"Sink Class",
                                .prog_id = u"datasink.Sink.1",
                                .independent_prog_id = u"datasink.Sink",
                                .create = com::CreateUnknown<CSink>,
                                .threading_model = u"Free"};

}  // namespace sinks
