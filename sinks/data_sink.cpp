// The data sink: a mail has arrived, and its sender still waits for an answer. The scan may refuse or delay the mail.
// Whatever else it finds is left to the scan after the mail was accepted, so the mail itself stays as it is.
#include "mta/deeds.h"
#include "mta/mta.h"
#include "platform/com/error.h"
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

class CSink final : public SinkObject<ISmtpDataSink> {
 public:
  CSink() : SinkObject(kTraits) {}

  HRESULT OnMessageData(IMailMsgProperties* item, SmtpDataAnswer* answer) override {
    if (!item || !answer) return E_POINTER;
    return com::Guard([&] {
      const MailEvent event(item);
      LogInfo(u"[%ld] New Message: %s", event.number, event.ShownMessageId());
      const Connection connection = ReadConnection(event);
      const std::optional<Scan> scan = ScanMail(event, &connection);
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
};

}  // namespace

const com::ClassEntry kClass = {.id = CLSID_DataSink,
                                .name = u"Sink Class",
                                .prog_id = u"datasink.Sink.1",
                                .independent_prog_id = u"datasink.Sink",
                                .create = com::CreateUnknown<CSink>,
                                .threading_model = u"Free"};

}  // namespace sinks
