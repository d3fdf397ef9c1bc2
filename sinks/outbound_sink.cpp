// The outbound sink. A mail may leave in several transfers, even at once; the first one has it scanned, and it is
// marked. The scan may change the mail, and keep its sender from getting reports.
#include "mta/mta.h"
#include "platform/com/error.h"
#include "platform/text/convert.h"
#include "sinks/exports.h"
#include "sinks/sinks.h"

namespace sinks {

const SinkTraits kTraits = {
    .class_id = CLSID_OutboundSink,
    .source_id = kSourceOutbound,
    .library = u"outsink.dll",
    .log_source = u"OutSink",
    .archive_folder = "src_2",
    .failed_mails = FailedMails::kAlwaysAFolder,
};

namespace {

// One lock for each mail in work, found by the mail's address. Unrelated mails may share one, so a thread can take it
// twice.
struct ItemLockTable {
  std::recursive_mutex locks[128];
  std::recursive_mutex& LockOf(DWORD key) { return locks[((key >> 16) ^ key) % std::size(locks)]; }
};
ItemLockTable item_locks;

class CItemProcessor {
 public:
  explicit CItemProcessor(const IMailMsgProperties* item)
      : key_(DWORD(reinterpret_cast<uintptr_t>(item) / alignof(std::max_align_t))),
        lock_(item_locks.LockOf(key_), std::defer_lock) {
    Log(Line::kNote, u"CItemProcessor::CItemProcessor [Key:0x%X; Qu:0x%X]", key_, &item_locks);
    lock_.lock();
  }
  ~CItemProcessor() {
    lock_.unlock();
    Log(Line::kNote, u"CItemProcessor::~CItemProcessor [Key:0x%X; Qu:0x%X]", key_, &item_locks);
  }

 private:
  const DWORD key_;
  std::unique_lock<std::recursive_mutex> lock_;
};

// Guards the marks, and the change of a mail's content. It is taken after that of the mail.
std::mutex processed_lock;

class CSECHELPER {
 public:
  CSECHELPER() {
    Log(Line::kNote, u"CSECHELPER:: Locking (0x%x) ...", &processed_lock);
    processed_lock.lock();
  }
  ~CSECHELPER() {
    Log(Line::kNote, u"CSECHELPER:: Unlocking (0x%x) ...", &processed_lock);
    processed_lock.unlock();
  }
  CSECHELPER(const CSECHELPER&) = delete;
  CSECHELPER& operator=(const CSECHELPER&) = delete;
};

// The mark of a mail that was scanned on its way out.
class ProcessedMark {
 public:
  explicit ProcessedMark(IMailMsgProperties* item) : item_(item) {
    constexpr RangeTexts kTexts = {Line::kError, u"Failed to query prop management interface[0x%X]",
                                   u"Failed to allocate property range[0x%X]"};
    has_place_ = SUCCEEDED(FindFirstId(item, ProcessedRange, 1, &id_, kTexts));
    if (has_place_) LogInfo(u"Property range starts at [%ld]", id_);
  }

  bool IsSet() const {
    DWORD value = 0;
    if (has_place_) item_->GetDWORD(id_, &value);
    LogInfo(u"\"Processed\" property value[%ld]", value);
    return value != 0;
  }
  void Set() const {
    if (!has_place_) return;
    LogInfo(u"Setting \"Processed\" property ...");
    const HRESULT result = item_->PutDWORD(id_, 1);
    FAILED(result) ? LogError(u"Failed to put \"processed\" property[0x%X]", result)
                   : LogInfo(u"Setting \"Processed\" property ... ok");
  }

 private:
  IMailMsgProperties* const item_;
  DWORD id_ = 0;
  bool has_place_ = false;
};

class CSink final : public SinkObject<ISmtpOutCommandSink> {
 public:
  CSink() : SinkObject(kTraits) {}

  // E_PENDING for mail that is to be scanned later. It never fails: what nobody can read leaves as it is.
  HRESULT OnSmtpOutCommand(IUnknown*, IUnknown*, IMailMsgProperties* item, ISmtpOutCommandContext* context) override;

 private:
  HRESULT ScanOnce(const MailEvent& event);
  void Apply(const MailEvent& event, Scan* scan, const ProcessedMark& mark) const;
};

HRESULT CSink::OnSmtpOutCommand(IUnknown*, IUnknown*, IMailMsgProperties* item, ISmtpOutCommandContext* context) {
  if (!item) return S_OK;
  const HRESULT result = com::Guard([&] {
    if (context) {
      DWORD status = 0;
      context->GetCommandStatus(&status);
      Log(Line::kNote, u"Command Status => [0x%X]", status);
      context->SetCommandStatus(0);
    }
    const MailEvent event(item);
    std::string pickup_name;
    ReadText(item, smtp::kPickupFileName, kLongestPickupName, &pickup_name);
    LogInfo(u"[%ld] New Message: %s [0x%X]", event.number, event.ShownMessageId(), item);
    LogInfo(u"[%ld] Filename: %S", event.number, pickup_name.empty() ? "<No Filename>" : pickup_name);
    return AuthorOf(event, pickup_name) != Author::kSuite ? ScanOnce(event) : S_OK;
  });
  if (FAILED(result)) LogError(u"Failed to process message: 0x%X", result);
  return result == E_PENDING ? result : S_OK;
}

HRESULT CSink::ScanOnce(const MailEvent& event) {
  const CItemProcessor hold_item(event.item);
  LogInfo(u"Checking \"Processed\" property...");
  const ProcessedMark mark(event.item);
  {
    const std::lock_guard hold(processed_lock);
    if (mark.IsSet()) return LogInfo(u"Message was already processed"), S_OK;
  }
  ArchiveBefore(event);
  const std::optional<Address> sender = ReadSenderAddress(event.item, kTraits.sender_kinds);
  if (!sender) LogWarning(u"[%ld] Failed to get sender.", event.number);
  if (sender && sender->id == smtp::kSenderLegacyExchange) {
    return LogInfo(u"[%ld] Invalid sender type: %ld", event.number, 2), S_OK;
  }
  std::optional<Scan> scan = ScanMail(event, nullptr);
  if (!scan) return S_OK;
  if (SUCCEEDED(scan->result)) ArchiveAfter(event), Apply(event, &*scan, mark);
  if (FAILED(scan->result)) return FateOf(event, *scan) == Fate::kWaits ? E_PENDING : S_OK;
  ArchiveAfter(event);
  LogInfo(u"[%ld] Finished Message: %s", event.number, event.ShownMessageId());
  return S_OK;
}

void CSink::Apply(const MailEvent& event, Scan* scan, const ProcessedMark& mark) const {
  {
    const CSECHELPER hold;
    if (mark.IsSet()) {
      LogInfo(u"Message already updated by another SINK instance ...");
    } else {
      KeepChangedMail(event, scan);
      if (FAILED(scan->result)) return;
      mark.Set();
    }
  }
  if (!(scan->flags & kScanNoNdr)) return;
  LogInfo(u"[%ld] No NDR will be created for this message.", event.number);
  const HRESULT result = SuppressNdr(event.item);
  if (FAILED(result)) Log(Line::kDebugError, u"[%ld] Failed to set NONDR property: 0x%X", event.number, result);
}

}  // namespace

const com::ClassEntry kClass = {.id = CLSID_OutboundSink,
                                .name = u"Sink Class",
                                .prog_id = u"outsink.Sink.1",
                                .independent_prog_id = u"outsink.Sink",
                                .create = com::CreateUnknown<CSink>,
                                .type_library = u"{30107F38-7012-4EA8-8D01-FE2B2F4571D1}",
                                .threading_model = u"Free"};

}  // namespace sinks
