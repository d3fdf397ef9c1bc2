// The submission sink. Mail that came over the network or through the pickup folder is scanned, and the verdict is
// carried out: the mail is changed, marked with its spam level, or removed. Mail of the server's own users, and what no
// filter is to judge again, goes to the list router only.
#include "listrouting/listroute.h"
#include "mta/deeds.h"
#include "mta/mta.h"
#include "platform/com/error.h"
#include "platform/text/convert.h"
#include "platform/text/join.h"
#include "sinks/exports.h"
#include "sinks/item_properties.h"
#include "sinks/list_route_context.h"
#include "sinks/mail_stream.h"
#include "sinks/sinks.h"

namespace sinks {

// OnMessageSubmission reads the sender by these sender_kinds and then tests for a legacy Exchange
// id, so the kinds also decide which mail counts as coming from inside.
const SinkTraits kTraits = {
    .class_id = CLSID_SubmissionSink,
    .source_id = kSourceSubmission,
    .library = u"submitsink.dll",
    .log_source = u"InSink",
    .archive_folder = "src_1",
    .failed_mails = FailedMails::kWhenSet,
    .sets_use_key = true,
    .sender_kinds = kExchangeAddressFirst,
    .scan_line = Line::kDebugNote,
};

namespace {

constexpr DWORD kScanQuarantine = 0x10;  // the mail was put elsewhere; this scan host says kScanDelete then

void RemoveMail(const MailEvent& event, std::u16string_view reason) {
  LogInfo(u"[%ld] %s", event.number, reason);
  RemoveFromQueue(event.item);
}

// Absent texts are told too: they tell the kinds of mail apart.
std::string ReadPickupName(const MailEvent& event) {
  // The name stays empty when the property is absent, and OnMessageSubmission takes an empty name
  // as no sign of the pickup folder. The warning below also covers a property that is there but
  // empty.
  std::string name;
  const HRESULT result = ReadText(event.item, smtp::kPickupFileName, kLongestPickupName, &name);
  if (result == STG_E_UNKNOWN) {
    LogInfo(u"[%ld] Pickup File Name not present", event.number);
  } else if (FAILED(result) || name.empty()) {
    LogWarning(u"[%ld] Failed to get Pickup Name (0x%X)", event.number, result);
  }
  return name;
}

// Only a non-delivery report gives true; an absent or unreadable class counts as no report. The
// answer matters for mail that has neither a pickup name nor connection data, as a report is
// scanned even then.
bool IsReport(const MailEvent& event) {
  DWORD message_class = 0;
  const HRESULT result = event.item->GetDWORD(IMMPID_MP_MSGCLASS, &message_class);
  if (result == STG_E_UNKNOWN) {
    LogInfo(u"[%ld] IMMPID_MP_MSGCLASS not present", event.number);
  } else if (FAILED(result)) {
    LogWarning(u"[%ld] Failed to get IMMPID_MP_MSGCLASS (0x%X)", event.number, result);
  } else if (message_class == MP_MSGCLASS_NONDELIVERY_REPORT) {
    LogInfo(u"[%ld] IMMPID_MP_MSGCLASS : MP_MSGCLASS_NONDELIVERY_REPORT", event.number);
    return true;
  } else {
    LogInfo(u"[%ld] IMMPID_MP_MSGCLASS : %lu", event.number, message_class);
  }
  return false;
}

// Carries the spam level from the scan's property stream over to the mail. Each failure is only
// logged, so the mail goes on without a level rather than being held up.
void StampLevel(const MailEvent& event, IStream* properties) {
  com::Ptr<IPropertyBag> verdict;
  HRESULT result = LoadPropertiesFromStream(properties, &verdict);
  if (FAILED(result)) {
    return Log(Line::kDebugError, u"L[%ld] Failed to set Read properties from stream: 0x%X", event.number, result);
  }
  com::Variant level;
  // The level may be stored as another type, and lVal may be read only after the conversion to
  // VT_I4. Guard turns a failure of the reading or of the conversion into the result tested below.
  result = com::Guard([&] {
    com::Check(verdict->Read(CSEC_PROP_STAMP_SCL, &level, nullptr));
    level = level.As(VT_I4);
    return S_OK;
  });
  if (FAILED(result)) {
    return Log(Line::kDebugError, u"L[%ld] Failed to set Read SCL Value: 0x%X", event.number, result);
  }
  LogInfo(u"[%ld] Setting SCL Value to %ld", event.number, level.lVal);
  result = StampScl(event.item, DWORD(level.lVal));
  if (FAILED(result)) {
    Log(Line::kDebugError, u"L[%ld] Failed to set message SCL Value: 0x%X", event.number, result);
  }
}

// Stands in for a verdict when the scan has failed for good. The scan is taken by value, so what
// KeepChangedMail does to it reaches the marks below but not the caller.
void TreatAsSpam(const MailEvent& event, Scan scan) {
  constexpr DWORD kCertainSpam = 9;
  LogInfo(u"[%ld] Cannot be scanned, setting SCL Value to %ld", event.number, kCertainSpam);
  // Without the level the mail is not marked as judged either, and its subject stays as it was.
  if (FAILED(StampScl(event.item, kCertainSpam))) return;
  KeepChangedMail(event, &scan);  // its subject is tagged
  MarkJudged(event.item);
  MarkScanned(event.item, scan.result, kScanHasSpamLevel, scan.deeds);
}

// For those who tell people where the mail went.
void NoteLists(const MailEvent& event, std::vector<RouteRecipient> recipients) {
  // The recipients came by value: the caller still needs the whole list for RebuildRecipients, so
  // only this copy may lose those that did not go to a list.
  std::erase_if(recipients, [](const auto& recipient) { return !(recipient.flags & rcpt_action_submit_to_listsvc); });
  if (recipients.empty()) return;
  const std::u16string lists =
      text::Join(recipients, u", ", [](const auto& recipient) { return text::FromAnsi(recipient.address); });
  MarkScanned(event.item, S_FALSE, 0, DeedLine({.actions = kHandedToLists, .reason = lists}));
}

// A mail takes one of three ways: to the list router alone, through the scan, or through the
// router and then into the archive. What belongs to one mail lives in locals and parameters;
// route_source_ is the only member of its own, and all submissions to the object share it.
class CSink final : public SinkObject<IMailTransportSubmission> {
 public:
  CSink() : SinkObject(kTraits) {
    const std::lock_guard hold(SinksLock());
    const HRESULT result = route_source_.initItemSourceContext();
    // The object is made all the same. Scanning does not use route_source_, only
    // process_mail_route_message does.
    if (FAILED(result)) LogError(u"Failed to initialize scan engine, hr=%#x", result);
  }

  // S_FALSE for mail that was removed, and E_PENDING for mail that is to be scanned later.
  HRESULT OnMessageSubmission(IMailMsgProperties* item, IUnknown*, void*) override;

 private:
  HRESULT ScanAndApply(const Address& sender, const MailEvent& event, const Connection& connection);
  HRESULT process_mail_route_message(const Address& sender, const MailEvent& event);

  CListRouteItemSourceContext route_source_;
};

HRESULT CSink::OnMessageSubmission(IMailMsgProperties* item, IUnknown*, void*) {
  if (!item) return E_POINTER;
  return com::Guard([&] {
    const MailEvent event(item);
    // The copy must be taken before a scan or the router can change or remove the mail.
    ArchiveBefore(event);
    const std::string pickup_name = ReadPickupName(event);
    const Connection connection = ReadConnection(event);
    const bool is_report = IsReport(event);
    LogInfo(u"[%ld] New Message: %s", event.number, event.ShownMessageId());
    LogInfo(u"[%ld] Filename: %S", event.number, pickup_name.empty() ? "<No Filename>" : pickup_name);
    const std::optional<Address> sender = ReadSenderAddress(item, kTraits.sender_kinds);
    if (!sender) LogWarning(u"[%ld] Failed to get sender.", event.number);
    // This test comes before the one for outside mail, so a HELO domain or a pickup name does not
    // bring judged mail back to the scanner. ScanAndApply sets the mark that IsJudged looks for.
    if (AuthorOf(event, pickup_name) != Author::kSomebody || IsJudged(item)) {
      return process_mail_route_message(sender.value_or(Address()), event);
    }
    // One sign is enough. A report with no pickup name, HELO domain or address still counts as
    // coming from outside.
    const bool came_from_outside = !pickup_name.empty() || connection.helo_domain || connection.address || is_report;
    // A missing sender does not excuse a mail from the scan: with no sender the bracket is false,
    // and the mail is scanned with an empty address. Only a legacy Exchange sender outweighs the
    // signs.
    if (came_from_outside && !(sender && sender->id == smtp::kSenderLegacyExchange)) {
      LogInfo(u"[%ld] SMTP Sender", event.number);
      return ScanAndApply(sender.value_or(Address()), event, connection);
    }
    LogInfo(u"[%ld] Exchange Sender", event.number);
    const HRESULT result = process_mail_route_message(sender.value_or(Address()), event);
    ArchiveAfter(event);
    return result;
  });
}

HRESULT CSink::ScanAndApply(const Address& sender, const MailEvent& event, const Connection& connection) {
  std::optional<Scan> scan = ScanMail(event, &connection);
  // With no scan at all the mail goes on unmarked, and is not archived again.
  if (!scan) return S_OK;
  // KeepChangedMail gets the scan by pointer and may leave a failure in its result. The next test
  // is therefore no else branch, so that such a failure is handled like a failed scan.
  if (SUCCEEDED(scan->result)) KeepChangedMail(event, &*scan);
  if (FAILED(scan->result)) {
    const Fate fate = FateOf(event, *scan);
    // Waiting mail leaves before ArchiveFailure, so it is not filed as a failure while its scan is
    // still to come.
    if (fate == Fate::kWaits) return E_PENDING;
    ArchiveFailure(event);
    if (fate == Fate::kGoesOn) return S_OK;
    TreatAsSpam(event, *scan);
    return process_mail_route_message(sender, event);  // else a filter would have done it
  }
  MarkJudged(event.item);
  // Most senders of such mail are forged.
  if (HasObjection(ReadDeeds(scan->deeds))) SuppressNdr(event.item);
  if (scan->flags & kScanHasSpamLevel) StampLevel(event, scan->properties.get());
  // Archived before the removal below, so that deleted and quarantined mail has its copy too.
  ArchiveAfter(event);
  // Either bit removes the mail. With 0x10 alone the log says CF_QUARANTINE; with both bits it
  // says CF_REMOVE_FROM_QUEUE, as kScanDelete is asked first.
  if (scan->flags & (kScanDelete | kScanQuarantine)) {
    RemoveMail(event, scan->flags & kScanDelete ? u"CF_REMOVE_FROM_QUEUE" : u"CF_QUARANTINE");
    return S_FALSE;
  }
  LogInfo(u"[%ld] Finished Message: %s", event.number, event.ShownMessageId());
  return S_OK;
}

// Lets the list router see the mail and carries out its answer. S_OK lets the mail go on, S_FALSE
// says that it was removed, and E_FAIL that its recipients could not be read or rewritten.
HRESULT CSink::process_mail_route_message(const Address& sender, const MailEvent& event) {
  LogInfo(u"CSink::process_mail_route_message(%S,%p)", sender.text, event.item);
  std::vector<RouteRecipient> recipients;
  if (FAILED(CollectRouteRecipients(event.item, &recipients))) return E_FAIL;
  const com::Ptr<IStream> mail = com::Make<CMailMsgStream>(event.item);
  DWORD sender_flags = sender.id == smtp::kSenderLegacyExchange ? rcpt_type_exch : rcpt_type_smtp;
  if (IsJunk(event.item)) sender_flags |= sender_of_junk;
  DWORD flags = 0;
  const HRESULT result = route_source_.processItem(sender.text, sender_flags, &recipients, mail.get(), &flags);
  if (FAILED(result)) {
    LogError(u"failed listroute processing (%#x)", result);
    // A router failure must not stop the mail: it goes on with the recipients it had.
    return S_OK;
  }
  LogInfo(u"flags: %#x", flags);
  // Noted before the flags are acted on, so that the lists are also told for a mail that is then
  // removed.
  NoteLists(event, recipients);
  if (flags & SINK_CONTROL_DELETE) {
    RemoveMail(event, u"SINK_CONTROL_DELETE");
    return S_FALSE;
  }
  if (!(flags & SINK_CONTROL_MODIFY_RECIPS)) return S_OK;
  LogInfo(u"SINK_CONTROL_MODIFY_RECIPS");
  DWORD kept = 0;
  if (FAILED(RebuildRecipients(recipients, event.item, &kept))) return E_FAIL;
  // The router may have taken over some or all recipients. If one of two is kept, the mail goes on
  // to that one; if none is, nobody is left to deliver to and it is removed.
  if (kept > 0) return S_OK;
  RemoveFromQueue(event.item);
  return S_FALSE;
}

}  // namespace

// Under the Free model COM may call one object from several threads at once, so any new member of
// CSink needs its own protection.
const com::ClassEntry kClass = {.id = CLSID_SubmissionSink,
                                .name = u"Sink Class",
                                .prog_id = u"submitsink.Sink.1",
                                .independent_prog_id = u"submitsink.Sink",
                                .create = com::CreateUnknown<CSink>,
                                .type_library = u"{BB796CAC-A85F-46F3-B74E-17EE9ED0F2E5}",
                                .threading_model = u"Free"};

}  // namespace sinks
