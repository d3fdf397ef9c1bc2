/*
 * Takes a mail from the queue to the scan host and brings back what came of it. A sink reads its
 * settings and starts its scan source once, when it is made. For each event, a MailEvent gathers
 * what identifies the mail, and ScanMail has copies of its content and properties scanned and
 * marks the mail with the result. The rest builds on that Scan: KeepChangedMail writes altered
 * content back, which may still turn success into failure, and FateOf decides about a failed one
 * by a start of failures that a successful scan clears.
 */
#include "sinks/sink.h"

#include <cstdlib>

#include "msgobjects/valuebag/valuebag.h"
#include "mta/bag.h"
#include "mta/deeds.h"
#include "mta/properties.h"
#include "outside/scanfw/pickup.h"
#include "platform/com/error.h"
#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/system/loader.h"
#include "platform/system/path.h"
#include "platform/system/product_key.h"
#include "platform/system/registry.h"
#include "platform/system/spool.h"
#include "platform/text/convert.h"
#include "platform/text/starts.h"
#include "sinks/archive.h"
#include "sinks/item_properties.h"
#include "sinks/mail_stream.h"

namespace sinks {
namespace {

constexpr DWORD kLogSizeLimit = 0x640000;
constexpr DWORD kLongestMessageId = 255;
constexpr DWORD kLongestAddress = 255;
constexpr DWORD kLongestHeloDomain = 500;

// What the sink objects of this library share. Never destroyed: objects may go away until the very end of the process.
struct Library {
  std::mutex lock;  // held while a sink is made or goes away
  int sinks = 0;    // the log is open as long as there are any
  LineLog log;
  // Atomic because a MailEvent takes its number without the lock. It is incremented first, so the
  // first event is 1.
  std::atomic<DWORD> last_event = 0;
};
// The static is a mere reference to an object on the heap, so no destructor runs for it when the
// process ends.
Library& TheLibrary() {
  static Library& library = *new Library;
  return library;
}

// Without both values the log stays closed. Debug has to be there even when it is 0, which gives
// level 1; any other number gives level 3.
void StartLogging(const SinkTraits& traits, const sys::RegKey& config) {
  const std::optional<std::u16string> folder = config.Text(u"LogDir");
  const std::optional<DWORD> debug = config.Number(u"Debug");
  if (!folder || !debug) return;
  const std::string file = text::ToUtf8(traits.log_source) + ".orvel_log.txt";
  const std::string path = sys::JoinPath(text::ToUtf8(*folder), file);
  if (!TheLog().Open(traits.log_source, path, kLogSizeLimit, *debug != 0 ? 3 : 1)) return;
  const sys::Module library = sys::Module::Load(text::ToUtf8(traits.library));
  if (library.Version()) LogInfo(u"Starting '%S' (v%u)", library.path(), library.Version()[3]);
}

std::string MakeFolder(const std::string& parent, std::string_view name) {
  const std::string folder = sys::JoinPath(parent, name);
  sys::MakeFolder(folder);  // it may be there
  return folder;
}

// A property that cannot be written is logged and left out, and the scan goes on without it. The
// text in `failure` must take the event's number first and the result second.
void Put(const MailEvent& event, IPropertyBag* properties, const char16_t* name, com::Variant value,
         std::u16string_view failure) {
  const HRESULT result = properties->Write(name, &value);
  if (FAILED(result)) LogWarning(failure, event.number, result);
}

void PutUniqueEmailId(const MailEvent& event, IPropertyBag* properties) {
  com::Variant id;
  id.vt = VT_BSTR;
  // Detach makes the temporary give up its string, which now belongs to the variant. The event
  // keeps its own.
  id.bstrVal = com::Bstr(event.unique_email_id).Detach();
  Put(event, properties, ORVEL_MTAMSGPROPS_UNIQUE_EMAIL_ID, std::move(id),
      u"[%ld] Failed to set ORVEL_MTAMSGPROPS_UNIQUE_EMAIL_ID (%#X)");
}

// An absent domain or address is not written at all, so the filters can tell it from an empty one.
// The whitelist flag is written in either case.
void PutConnection(const MailEvent& event, const Connection& connection, IPropertyBag* properties) {
  if (connection.helo_domain) {
    Put(event, properties, ORVEL_MTAMSGPROPS_HELO_DOMAIN, com::Variant(text::FromAnsi(*connection.helo_domain)),
        u"[%ld] Failed to set connection HELO domain (0x%X)");
  }
  if (connection.address) {
    Put(event, properties, ORVEL_MTAMSGPROPS_CONNECTION_SERVER_IP_ADDRESS,
        com::Variant(text::FromAnsi(*connection.address)), u"[%ld] Failed to set connection IP Address (0x%X)");
  }
  Put(event, properties, ORVEL_ASEMSGPROPS_WHITELISTED, com::Variant(connection.is_whitelisted),
      u"[%ld] Failed to set ORVEL_ASEMSGPROPS_WHITELISTED (%#X)");
}

// Absent and unreadable look the same to the caller; the log alone tells them apart, as
// information or as a warning.
std::optional<std::string> ReadOptional(const MailEvent& event, DWORD id, DWORD longest, std::u16string_view absent,
                                        std::u16string_view failure) {
  std::string text;
  const HRESULT result = ReadText(event.item, id, longest, &text);
  if (SUCCEEDED(result)) return text;
  result == STG_E_UNKNOWN ? LogInfo(absent, event.number) : LogWarning(failure, event.number, result);
  return std::nullopt;
}

// Being there is what counts: a stored 0 gives true as well.
bool HasNumber(IMailMsgProperties* mail, DWORD id) {
  DWORD value = 0;
  return SUCCEEDED(mail->GetDWORD(id, &value));
}

std::u16string DeedsIn(IStream* properties) {
  com::Ptr<IPropertyBag> verdict;
  if (FAILED(LoadPropertiesFromStream(properties, &verdict))) return u"";
  return ::ReadText(verdict.get(), ORVEL_MTAMSGPROPS_DEEDS);
}

}  // namespace

LineLog& TheLog() {
  return TheLibrary().log;
}

// Sink's constructor and destructor take this lock themselves, and it is not recursive. Whoever
// holds it must not make or destroy a sink on the same thread.
std::mutex& SinksLock() {
  return TheLibrary().lock;
}

MailEvent::MailEvent(IMailMsgProperties* mail)
    : item(mail), number(++TheLibrary().last_event), is_trial(HasNumber(mail, smtp::kIsTrial)) {
  if (SUCCEEDED(GetUniqueEmailId(item, &unique_email_id))) {
    LogInfo(u"[%ld] message uid: %s", number, unique_email_id.view());
  }
  std::string id;
  ReadText(item, smtp::kMessageId, kLongestMessageId, &id);
  message_id = text::FromAnsi(id);
}

Connection ReadConnection(const MailEvent& event) {
  // Starts at 0 because the result of the call is ignored. Below, exactly 1 means whitelisted; a 2
  // would not.
  DWORD whitelisted = 0;
  GetWhitelistFlag(event.item, &whitelisted);
  return {.helo_domain =
              ReadOptional(event, smtp::kHeloDomain, kLongestHeloDomain, u"[%ld] Connection HELO Domain not present",
                           u"[%ld] Failed to get HELO domain (0x%X)"),
          .address =
              ReadOptional(event, smtp::kConnectionAddress, kLongestAddress, u"[%ld] Connection IP Address not present",
                           u"[%ld] Failed to get connection IP Address (0x%X)"),
          .is_whitelisted = whitelisted == 1};
}

Author AuthorOf(const MailEvent& event, std::string_view pickup_name) {
  // Tested first, so that a name with both prefixes counts as handed on and is still filtered.
  if (text::StartsNoCaseAscii(pickup_name, std::string_view(scanfw::kHandedOnPrefix))) return Author::kHandedOn;
  if (!text::StartsNoCaseAscii(pickup_name, std::string_view(scanfw::kOwnMailPrefix))) return Author::kSomebody;
  LogInfo(u"[%ld] Mail will not be processed based on pickup filename.", event.number);
  return Author::kSuite;
}

Sink::Sink(const SinkTraits& traits) : traits_(traits) {
  const std::lock_guard hold(TheLibrary().lock);
  ReadSettings();
  StartScanSource();
  // Counted last, because ReadSettings opens the log only while the count is 0. If the scan source
  // could not be started, that is logged and the sink exists all the same.
  ++TheLibrary().sinks;
}

Sink::~Sink() {
  const std::lock_guard hold(TheLibrary().lock);
  // Comes before the count goes down, so that a failure still finds the log open.
  const HRESULT result = scan_source_.uninitScanEngine();
  if (FAILED(result)) LogError(u"Failed to uninitialize scan engine, hr=%#x", result);
  if (--TheLibrary().sinks == 0) TheLog().Close();
}

void Sink::ReadSettings() {
  const std::u16string product = sys::ProductKey();
  sys::RegKey root, config;
  if (!product.empty()) {
    root.Open(sys::RegRoot::kLocalMachine, product);
    config.Open(sys::RegRoot::kLocalMachine, product + u"\\Config");
    // The 1 replaces a value that the environment already has.
    if (traits_.sets_use_key) setenv("ORVEL_USEKEY", text::ToUtf8(product).c_str(), 1);
  }
  // Later sinks write to the log of the first. If that one found no log settings, no other tries
  // again until all sinks are gone.
  if (TheLibrary().sinks == 0) StartLogging(traits_, config);

  std::string place = text::ToUtf8(root.Text(u"PATH").value_or(u""));
  // An empty PATH counts as a missing one.
  if (place.empty()) place = sys::InstallationFolder();
  if (!traits_.archive_folder.empty() && config.Number(u"SinkMailArchive").value_or(0) != 0) {
    archive_folder_ = MakeFolder(place, "SinkArchive");
  }
  // kWhenSet needs a number other than 0 in the registry, kAlwaysAFolder ignores the registry, and
  // kNoFolder leaves the path empty, which turns ArchiveFailure off.
  const bool is_wanted =
      traits_.failed_mails == FailedMails::kWhenSet && config.Number(u"SinkMtaFailsArchive").value_or(0) != 0;
  if (is_wanted || traits_.failed_mails == FailedMails::kAlwaysAFolder) {
    failed_mails_folder_ = MakeFolder(place, "FailedMails");
  }
}

// Each step needs the one before, so the first failure ends it. The caller learns nothing of it;
// only the log does.
void Sink::StartScanSource() {
  com::Ptr<IPropertyBag> source;
  HRESULT result = CreatePropertyHolder(source.Out());
  if (FAILED(result)) return LogError(u"Failed to create scan engine propertybag, hr=%#x", result);
  com::Variant id(traits_.source_id);
  result = source->Write(CONTEXT_SOURCEID, &id);
  if (FAILED(result)) return LogError(u"Failed to set CONTEXT_SOURCEID, hr=%#x", result);
  result = scan_source_.initItemSourceContext(source.get());
  if (FAILED(result)) LogError(u"Failed to initialize scan engine, hr=%#x", result);
}

// There are three ways out. Nothing means no recipients, and the caller must not take that for a
// failure. When the preparation fails, the Scan still has its initial E_FAIL and the mail is not
// marked. Otherwise the result is that of the scan, and the mail carries it too.
std::optional<Scan> Sink::ScanMail(const MailEvent& event, const Connection* connection) {
  Scan scan;
  if (FAILED(DuplicateContent(event.item, &scan.mail))) {
    LogError(u"Invalid Source");
    return scan;
  }
  com::Ptr<IPropertyBag> properties;
  const HRESULT result = CreatePropertyHolder(properties.Out());
  if (FAILED(result)) {
    LogError(u"Failed to create propertybag, hr=%#x", result);
    return scan;
  }
  bool has_recipients = false;
  if (FAILED(BuildItemProperties(event.item, properties.get(), &has_recipients))) return scan;
  if (!has_recipients) {
    LogInfo(u"Skipping mail with no recipients");
    return std::nullopt;
  }
  if (connection) PutConnection(event, *connection, properties.get());
  PutUniqueEmailId(event, properties.get());
  if (event.is_trial) WriteProperty(properties.get(), ORVEL_MTAMSGPROPS_IS_TRIAL, com::Variant(1));
  CopyAlk(event.item, properties.get(), event.number);
  if (com::Bstr refused; SUCCEEDED(ReadStringProperty(event.item, smtp::kRefusedRecipients, &refused))) {
    WriteProperty(properties.get(), ORVEL_MTAMSGPROPS_REFUSED_RECIPIENTS, com::Variant(refused.view()));
  }
  // From here on the stream counts: a property put into the bag later would not reach the scan.
  if (FAILED(SavePropertiesToStream(properties.get(), &scan.properties))) return scan;

  Log(traits_.scan_line, u"-->ProcessMessage(%ld)", event.number);
  // Begins with what an earlier scan has left on the mail; the scan may change it.
  bool is_suspect = IsSuspect(event.item);
  DWORD may_take_long = 0;
  // Needs a stored 0. When the number is absent the scan may take its time, just as with 1.
  const bool is_hurried = SUCCEEDED(event.item->GetDWORD(smtp::kMayTakeLong, &may_take_long)) && may_take_long == 0;
  Origin origin;
  ReadText(event.item, smtp::kConnectionAddress, kLongestAddress, &origin.client);
  if (const auto sender = ReadSenderAddress(event.item, traits_.sender_kinds)) origin.sender = sender->text;
  scan.result = com::Guard([&] {
    return scan_source_.processItem(scan.properties.get(), scan.mail.get(), origin, is_hurried, &scan.flags,
                                    &is_suspect);
  });
  // The next scan of this mail then reads 1 and is not hurried, so it need not end in E_PENDING
  // for the same reason again. A suspect mail keeps its 0.
  if (is_hurried && !is_suspect && scan.result == E_PENDING) event.item->PutDWORD(smtp::kMayTakeLong, 1);
  if (is_suspect) MarkSuspect(event.item);
  Log(traits_.scan_line, u"   ProcessMessage(%ld)<--", event.number);
  scan.deeds = DeedsIn(scan.properties.get());
  // A scan that succeeded but whose deeds show missing marks becomes a failure. This has to
  // precede the next two steps, or the mail would be marked as scanned well and the time of
  // failures would end.
  if (SUCCEEDED(scan.result) && LacksMarks(ReadDeeds(scan.deeds))) scan.result = STG_E_WRITEFAULT;
  MarkScanned(event.item, scan.result, scan.flags, scan.deeds);
  // One success of any mail ends the failures for the whole sink; FateOf's hour then begins anew
  // with the next failure.
  if (SUCCEEDED(scan.result)) failing_since_ = 0;
  if (FAILED(scan.result)) {
    Log(Line::kDebugError, u"[%ld] Failed to process message: 0x%X", event.number, scan.result);
  } else {
    LogInfo(u"[%ld] Control: 0x%X", event.number, scan.flags);
  }
  return scan;
}

// Blame needs proof from both sides: the mail has failed often enough, and the filters can scan
// something else meanwhile. A bystander's failure is not counted against the mail. Others are
// counted from the start, but 34 of them weigh only once the sink is an hour old. A mail that is
// not hopeless waits without a probe during the first hour of failures: if they began at 10:00, it
// waits at 10:59, and at 11:00 the filters are probed.
Sink::Fate Sink::FateOf(const MailEvent& event, const Scan& failed) {
  constexpr DWORD kMostFailures = 34;  // with the pauses of the queue this takes an hour, unless it begins anew
  constexpr ULONGLONG kHour = 60 * 60 * 1000;
  if (IsMailToBlame(failed.result)) return Fate::kUnreadable;
  if (failed.result == E_PENDING) return Fate::kWaits;  // it was not scanned
  const ULONGLONG now = sys::Uptime();
  ULONGLONG since = 0;
  // Only one thread can turn the 0 into a start. For the others the exchange fails and puts the
  // stored start into `since`.
  if (failing_since_.compare_exchange_strong(since, now)) since = now;
  // Who tries a mail wants to know how it ends.
  const bool is_hopeless = !IsBystander(failed.result) &&
                           (event.is_trial || (CountFailure(event.item) >= kMostFailures && now >= start_ + kHour));
  if (!is_hopeless && now < since + kHour) return Fate::kWaits;
  // A hopeless mail gets here before the hour is over, so the hour is tested again. A trial never
  // goes on unscanned.
  if (!scan_source_.CanScan(0)) return event.is_trial || now < since + kHour ? Fate::kWaits : Fate::kGoesOn;
  // The filters work after all, so the failures so far no longer count towards their hour.
  failing_since_ = 0;
  // A large mail waits until the disk has room for it. One that is only too large for the temporary folder is to blame,
  // as long as the filters can scan others.
  constexpr DWORD kOrdinarySize = 2 * sys::Spool::kMemoryLimit;
  DWORD size = 0;
  event.item->GetContentSize(&size, nullptr);
  // The probe comes last, for hopeless mail that the disk has room for. It is as large as the mail
  // but at most kOrdinarySize: a mail of three times kMemoryLimit is probed with two.
  const bool is_to_blame = is_hopeless && sys::HasRoomFor(size, sys::InstallationFolder()) &&
                           scan_source_.CanScan(std::min(size, kOrdinarySize));
  return is_to_blame ? Fate::kUnreadable : Fate::kWaits;
}

void Sink::Archive(const MailEvent& event, std::string_view prefix) const {
  if (archive_folder_.empty() || event.is_trial) return;
  // Made at each copy, so it comes back if somebody has removed it meanwhile.
  const std::string folder = MakeFolder(archive_folder_, traits_.archive_folder);
  ArchiveMessage(event.item, traits_.sender_kinds, sys::JoinPath(folder, ArchiveName(prefix, event.message_id)));
}

void Sink::ArchiveFailure(const MailEvent& event) const {
  if (failed_mails_folder_.empty() || event.is_trial) return;
  const std::string path = sys::JoinPath(failed_mails_folder_, ArchiveName("IF", event.message_id));
  ArchiveMessage(event.item, traits_.sender_kinds, path);
}

// Callers must look at scan->result again afterwards. If writing back fails, it takes the place of
// the success, and the mail is marked a second time because ScanMail has already noted that
// success on it.
void KeepChangedMail(const MailEvent& event, Scan* scan) {
  if (!(scan->flags & kScanModified)) return;
  LogInfo(u"[%ld] CF_MODIFY_CONTENT", event.number);
  EnsureTrailingCrlf(scan->mail.get());
  const HRESULT result = WriteBackContent(scan->mail.get(), event.item);
  if (SUCCEEDED(result)) return MarkChangedContent(event.item);
  scan->result = result;
  MarkScanned(event.item, result, scan->flags, scan->deeds);
}

}  // namespace sinks
