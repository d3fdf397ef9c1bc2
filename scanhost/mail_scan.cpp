/*
 * Takes one mail and its properties through the message engine and hands the outcome back.
 * ScanInternal() leads: the properties are loaded into a bag, sender, recipients and chosen
 * properties go from there into message_, and the mail, converted first if need be, is attached.
 * Up to that point a failure is thrown as a Refusal, which becomes the result and leaves the
 * caller's flags untouched; later failures travel as return values, or as the engine's own
 * exception. The verdict goes into the same bag and from there over the old properties, after a
 * converted mail has replaced its source.
 */
#include "scanhost/mail_scan.h"

#include "msgobjects/valuebag/valuebag.h"
#include "mta/deeds.h"
#include "mta/properties.h"
#include "outside/rillset/rillset.h"
#include "platform/com/activation.h"
#include "platform/com/error.h"
#include "platform/com/local_server.h"
#include "platform/com/stream.h"
#include "platform/system/clock.h"
#include "platform/system/effort.h"
#include "platform/system/path.h"
#include "platform/text/convert.h"
#include "scanhost/active_scans.h"
#include "scanhost/mail_room.h"

// `name` is the key in both the bag and the message. `value_line` has to fit the value's type, as
// CopyProperty() gives it a text for VT_BSTR and a number for everything else.
struct CopiedProperty {
  const char16_t* name;
  const char16_t* name_in_log;
  const char16_t* value_line;
};

namespace {

constexpr DWORD kSourceTnef = 4;  // its mail comes in Outlook's own format
constexpr DWORD kFromEnvelope = 1;

constexpr CopiedProperty kAlk = {ORVEL_MTAMSGPROPS_ALK, u"ORVEL_MTAMSGPROPS_ALK", u"ALK [%s]"};
constexpr CopiedProperty kOtherProperties[] = {
    {ORVEL_MTAMSGPROPS_CONNECTION_SERVER_IP_ADDRESS, u"ORVEL_MTAMSGPROPS_CONNECTION_SERVER_IP_ADDRESS",
     u"Server IP [%s]"},
    {ORVEL_MTAMSGPROPS_HELO_DOMAIN, u"ORVEL_MTAMSGPROPS_HELO_DOMAIN", u"Server HELO [%s]"},
    {ORVEL_MTAMSGPROPS_SMTPCommand, u"ORVEL_MTAMSGPROPS_SMTPCommand", u"SMTPCommand [0x%X]"},
    {ORVEL_MTAMSGPROPS_UNIQUE_EMAIL_ID, u"ORVEL_MTAMSGPROPS_UNIQUE_EMAIL_ID", u"UniqueEmailID [%s]"},
};

// Engine bits without a pair here are dropped. The spam level itself is one such case: only the
// bit that announces it is translated, and SaveVerdict() writes the number as a property.
constexpr std::pair<DWORD, DWORD> kFlags[] = {
    {kEngineDelete, kScanDelete},
    {kEngineModified, kScanModified},
    {kEngineHasSpamLevel, kScanHasSpamLevel},
    {kEngineNoNdr, kScanNoNdr},
    {kEngineReject, kScanReject},
    {kEngineDelay, kScanDelay},
    {kEngineTurnsNoneAway, kScanTurnsNoneAway},
};

DWORD Translate(DWORD engine_flags) {
  DWORD flags = 0;
  for (const auto& [engine_flag, flag] : kFlags) {
    if (engine_flags & engine_flag) flags |= flag;
  }
  return flags;
}

// A missing stream, or one that can't tell its size, counts as 0 bytes. Such a mail takes no place
// in the MailRoom and gets only the basic time.
ULONGLONG SizeOf(IStream* mail) {
  ULONGLONG size = 0;
  return mail && SUCCEEDED(com::SizeOf(mail, &size)) ? size : 0;
}

// At the next semicolon that no quoted name holds.
size_t EndOfItem(std::string_view list, size_t start) {
  bool is_quoted = false;
  for (size_t i = start; i < list.size(); ++i) {
    if (list[i] == ';' && !is_quoted) return i;
    if (list[i] == '"') is_quoted = !is_quoted;
    // Skips the character behind a backslash, so that an escaped quote doesn't end the quoted
    // name.
    if (list[i] == '\\') ++i;
  }
  return is_quoted ? std::min(list.find(';', start), list.size()) : list.size();
}

// The address of an item "[SMTP:bob@example.com]"; nothing for any other.
std::optional<std::string> AddressOf(std::string_view item) {
  constexpr std::string_view kPrefix = "[SMTP:";
  if (!item.starts_with(kPrefix) || !item.ends_with(']')) return std::nullopt;
  // Prefix and bracket together need seven characters, so the length can't fall below zero;
  // "[SMTP:]" gives an empty address.
  return std::string(item.substr(kPrefix.size(), item.size() - kPrefix.size() - 1));
}

}  // namespace

MailScan::MailScan(CScanEngine* engine, IStream* properties, IStream* mail)
    : engine_(engine),
      log_(engine->log(), u"CScanEngine::ScanInternal"),
      start_(sys::TickCount()),
      properties_(properties),
      mail_(mail),
      size_(SizeOf(mail)) {}

MailScan::~MailScan() {
  // Written however the scan ends, also after a refusal, and includes the time spent waiting for
  // room.
  log_.Info(u"Processing time [%ld]", sys::TickCount() - start_);
}

HRESULT MailScan::ScanInternal(DWORD source_id, DWORD* flags) {
  log_.Begin();
  // Counted before asking whether it may run. In the other order a stop could come between the two
  // and not wait for this scan.
  const ActiveScan active;
  if (!ActiveScan::MayRun()) {
    log_.Info(u"stop requested, waiting for termination...");
    log_.Info(u"termination imminent[%ld], exiting", 0);
    return RPC_S_SERVER_UNAVAILABLE;
  }
  // Can block for long. It is held until the return, so conversion, engine and writing back all
  // count as work on this mail.
  const MailRoom::Place place(&MailRoom::OfProcess(), size_);
  try {
    PrepareMessage(source_id);
    if (source_id == kSourceTnef) ConvertFromTnef();
    AttachMail(converted_ ? converted_.get() : mail_.get());
  } catch (const Refusal& refusal) {
    return refusal.result;
  }
  DWORD engine_flags = 0;
  HRESULT result = ProcessMail(&engine_flags);
  log_.Info(u"MTA returned Flags [0x%X]", engine_flags);
  const bool has_deeds = CopyDeeds();
  // With neither flags nor deeds there is nothing to tell, and nothing is written back; a
  // converted copy is then dropped.
  if ((engine_flags != 0 || has_deeds) && SUCCEEDED(result)) result = SaveVerdict(engine_flags);
  *flags = Translate(engine_flags);
  log_.Info(u"Translated Flags [0x%X]", *flags);
  return log_.End(result);
}

// The bag must be loaded first, since all later steps but the search for the source read from it,
// and message_ needs the source's context before it can take anything. A Refusal passes both catch
// clauses, being of neither type, and so keeps its own result.
void MailScan::PrepareMessage(DWORD source_id) {
  try {
    LoadProperties();
    AllowTime();
    const std::optional<SourceEntry> source = engine_->FindSource(source_id);
    if (!source) Refuse(E_FAIL, u"Error: specified contextid not found in map [id:%d]", source_id);
    log_.Info(u"[id:%d][ctx:%d][count:%d]", source_id, source->context, source->count);
    message_.emplace(source->context);
    CopyProperties();
    SetSender();
    AddRecipients();
  } catch (const _com_error& error) {
    Refuse(E_UNEXPECTED, u"Exception: failed to load properties[0x%X, %s]", error.Error(), error.Description());
  } catch (const std::exception&) {
    Refuse(E_UNEXPECTED, u"General Exception: failed to load properties [0x%X]", properties_.get());
  }
}

// Ordinary mail takes a few thousandths of it. Who takes more goes to a host apart (sinks/item_source_context.h), and
// may have much more there.
void MailScan::AllowTime() const {
  constexpr std::chrono::milliseconds kForMegabyte{200};
  constexpr ULONGLONG kMegabyte = 1 << 20;
  constexpr int kTimesApart = 5;
  const std::shared_ptr<sys::Effort> effort = sys::Effort::Current();
  if (!effort) return;
  // Only the presence of the property counts, not its value.
  const bool is_alone = ReadProperty(bag_.get(), ORVEL_MTAMSGPROPS_IS_ALONE).has_value();
  // Multiplying before dividing keeps parts of a megabyte: 512 KB add 100 ms. With the default of
  // 1000 ms a mail of 10 MB gets 1000 + 200 * 10 = 3000 ms, or 15000 ms when it is alone.
  effort->Allow((time_for_any + kForMegabyte * size_ / kMegabyte) * (is_alone ? kTimesApart : 1));
}

void MailScan::LoadProperties() {
  HRESULT result = CreatePropertyHolder(bag_.Out());
  if (FAILED(result)) Refuse(result, u"failed to create valuebag instance [0x%X]", result);
  if (!properties_ || FAILED(properties_->Seek(0, STREAM_SEEK_SET, nullptr))) {
    Refuse(E_UNEXPECTED, u"General Exception while rewinding properties stream [0x%X]", properties_.get());
  }
  result = bag_.As<IPersistStream>()->Load(properties_.get());
  if (FAILED(result)) Refuse(result, u"failed to deserialize properties[0x%X]", result);

  com::Variant id;
  // A mail without an id is scanned all the same; the id serves only the log here.
  result = bag_->Read(CSEC_PROP_ITEMMESSAGEID, &id, nullptr);
  log_.Info(u"message_id [%s][0x%X]", FAILED(result) ? u"<not set>" : id.Text(), result);
}

// Everything else that the caller knows of the mail stays here.
void MailScan::CopyProperties() {
  CopyProperty(kAlk);
  engine_->RefreshExceptionHandlingStatus();
  for (const CopiedProperty& property : kOtherProperties) CopyProperty(property);
  // These marks are optional, and unlike the properties above, a missing one isn't even logged.
  for (const char16_t* const mark : {ORVEL_MTAMSGPROPS_IS_TRIAL.text, ORVEL_MTAMSGPROPS_IS_ALONE.text,
                                     ORVEL_MTAMSGPROPS_IS_UNREADABLE.text, ORVEL_MTAMSGPROPS_REFUSED_RECIPIENTS.text}) {
    com::Variant value;
    if (SUCCEEDED(bag_->Read(mark, &value, nullptr))) com::Check(message_->setProp(mark, &value));
  }
}

// A property that the caller didn't supply is only logged, but one that the message won't take
// ends the scan, as the engine would judge without it.
void MailScan::CopyProperty(const CopiedProperty& property) {
  com::Variant value;
  if (FAILED(bag_->Read(property.name, &value, nullptr))) {
    log_.Info(u"Failed to read property %s", property.name_in_log);
    return;
  }
  if (FAILED(message_->setProp(property.name, &value))) {
    Refuse(E_FAIL, u"Error: failed to set msg property %s", property.name_in_log);
  }
  value.vt == VT_BSTR ? log_.Info(property.value_line, com::View(value.bstrVal))
                      : log_.Info(property.value_line, value.ulVal);
}

std::string MailScan::ReadAddresses(const char16_t* name, std::u16string_view name_in_log) const {
  com::Variant value;
  // Asks the bag for a string, which is what makes reading bstrVal below valid.
  value.vt = VT_BSTR;
  const HRESULT result = bag_->Read(name, &value, nullptr);
  if (FAILED(result)) Refuse(result, u"Error: failed to read property %s", name_in_log);
  return text::ToAnsi(com::View(value.bstrVal));
}

void MailScan::SetSender() {
  const std::string sender = ReadAddresses(CSEC_PROP_SENDER_EMAIL, u"CSEC_PROP_SENDER_EMAIL");
  if (!message_->SetSender(sender.c_str(), kFromEnvelope)) Refuse(E_FAIL, u"Error: msg SetSender failed");
  log_.Info(u"Sender email [%S]", sender);
}

void MailScan::AddRecipients() {
  const std::string list = ReadAddresses(CSEC_PROP_ADDR_TO, u"CSEC_PROP_ADDR_TO");
  for (size_t start = 0; start < list.size();) {
    const size_t end = EndOfItem(list, start);
    const std::optional<std::string> address = AddressOf(std::string_view(list).substr(start, end - start));
    start = end + 1;
    if (!address) continue;
    if (!message_->AddRecipient(address->c_str(), kFromEnvelope)) Refuse(E_FAIL, u"Error: msg AddRecipient failed");
    log_.Info(u"Recipient email [%S]", *address);
  }
}

void MailScan::ConvertFromTnef() {
  log_.Info(u"tnefconv conversion required");
  try {
    const std::string path = sys::JoinPath(engine_->temp_folder(), text::ToUtf8(sys::GuidText(sys::NewGuid())));
    log_.Info(u"creating temp file for tnefconv conversion [%S] ...", path);
    HRESULT result;
    const auto file = com::Create<IStreamOnFile>(CLSID_StreamOnFile, &result);
    com::Check(result);
    // CREATE_NEW fails rather than open a file that exists already, and the file vanishes when its
    // handle is closed, so no way out of the scan has to delete it.
    com::Check(file->InitFile(text::FromUtf8(path).c_str(), GENERIC_READ | GENERIC_WRITE, 0, nullptr, CREATE_NEW,
                              FILE_ATTRIBUTE_TEMPORARY | FILE_FLAG_DELETE_ON_CLOSE, nullptr));
    log_.Info(u"temp file for tnefconv conversion created ...");
    converted_ = file.As<IStream>();
    result = engine_->converter().Convert(mail_.get(), converted_.get());
    if (FAILED(result)) Refuse(result, u"Error: tnefconv failed!");
    log_.Info(u"tnefconv conversion successful");
    // Otherwise reading would begin where the conversion stopped writing.
    com::Check(converted_->Seek(0, STREAM_SEEK_SET, nullptr));
  } catch (const _com_error& error) {
    Refuse(E_UNEXPECTED, u"Exception during tnefconv: [0x%X, %s]", error.Error(), error.Description());
  } catch (const std::exception&) {
    Refuse(E_UNEXPECTED, u"General exception during tnefconv");
  }
}

void MailScan::AttachMail(IStream* mail) {
  const HRESULT result = message_->SetIStream(mail);
  if (FAILED(result)) Refuse(result, u"Error: failed to write stream to message [0x%X]", result);
}

// Only success and kUnreadableMail reach the caller as they are. Any other failure becomes
// E_UNEXPECTED, its real code being in the log alone, and an exception does too when the engine
// traps them.
HRESULT MailScan::ProcessMail(DWORD* engine_flags) {
  log_.Info(u"processing message with MTA ...");
  try {
    const HRESULT result = message_->ProcessMessage(engine_flags);
    if (SUCCEEDED(result)) {
      log_.Info(u"processing message with MTA ... OK");
      return result;
    }
    log_.Error(u"processing message with MTA ... FAILED [0x%X]", result);
    if (result == kUnreadableMail) return result;  // the mail's fault, and not the engine's
  } catch (const _com_error& error) {
    log_.Error(u"Exception while processing message with MTA [0x%X, %s]", error.Error(), error.Description());
    RaiseAgainUnlessTrapped();
  } catch (...) {
    log_.Error(u"General Exception while processing message with MTA");
    RaiseAgainUnlessTrapped();
  }
  return E_UNEXPECTED;
}

// The caller then learns that the engine is in trouble, and may start another one.
void MailScan::RaiseAgainUnlessTrapped() const {
  if (engine_->traps_exceptions()) return;
  log_.Info(u"invoking exception handlers <<");
  // Throws the exception now being handled, so this method may be called only from within a catch
  // clause. ScanInternal() is then left before it sets the flags.
  throw;
}

bool MailScan::CopyDeeds() {
  com::Variant deeds;
  // True only when the deeds were both found and put into the bag, since just then there is
  // something new to save.
  return SUCCEEDED(message_->getProp(ORVEL_MTAMSGPROPS_DEEDS, &deeds)) &&
         SUCCEEDED(bag_->Write(ORVEL_MTAMSGPROPS_DEEDS, &deeds));
}

HRESULT MailScan::SaveVerdict(DWORD engine_flags) {
  // Without a conversion the engine was given the caller's own stream, so only a converted mail
  // must be copied back. That comes before the properties: if it fails, they stay as they were.
  if (converted_) {
    log_.Info(u"persisting message to the source ...");
    const HRESULT result = PersistMessageToSource();
    if (FAILED(result)) {
      log_.Error(u"persisting message to the source ... FAILED [0x%X]", result);
      return result;
    }
    log_.Info(u"persisting message to the source ... OK");
  }
  if (engine_flags & kEngineHasSpamLevel) {
    const LONG level = LONG(engine_flags >> kEngineSpamLevelShift);
    com::Variant value(level);
    // A failure here is only logged. The other properties are still saved, and the caller's flags
    // still say that there is a level.
    const HRESULT result = bag_->Write(CSEC_PROP_STAMP_SCL, &value);
    SUCCEEDED(result) ? log_.Info(u"writing SCL to properties ... OK [SCL:%d]", level)
                      : log_.Error(u"writing SCL to properties ... FAILED [SCL:%d][0x%X]", level, result);
  }
  return SaveProperties();
}

// The size changes last: whatever fails before leaves no cut mail that looks complete.
HRESULT MailScan::PersistMessageToSource() const {
  ULONGLONG size = 0, read = 0, written = 0;
  HRESULT result = com::SizeOf(converted_.get(), &size);
  log_.Info(u"Source Stream Size [%I64u]", size);
  if (SUCCEEDED(result)) result = converted_->Seek(0, STREAM_SEEK_SET, nullptr);
  if (SUCCEEDED(result)) result = mail_->Seek(0, STREAM_SEEK_SET, nullptr);
  if (SUCCEEDED(result)) result = converted_->CopyTo(mail_.get(), size, &read, &written);
  log_.Info(u"Source Stream bytes read  [%I64u]", read);
  log_.Info(u"Dest Stream bytes written [%I64u]", written);
  // A copy can report success and yet fall short, which must not pass for a whole mail.
  if (SUCCEEDED(result) && written != size) result = E_FAIL;
  // Cuts off what is left of a longer source: after 300 bytes are written over 500, the last 200
  // are still the old mail's.
  if (SUCCEEDED(result)) result = mail_->SetSize(size);
  if (SUCCEEDED(result)) result = mail_->Seek(0, STREAM_SEEK_SET, nullptr);
  return SUCCEEDED(result) ? mail_->Commit(0) : result;
}

HRESULT MailScan::SaveProperties() const {
  const auto holder = bag_.As<IPersistStream>();
  ULONGLONG size = 0, old_size = 0;
  HRESULT result = properties_->Seek(0, STREAM_SEEK_SET, nullptr);
  if (SUCCEEDED(result)) result = com::SizeOf(properties_.get(), &old_size);
  if (SUCCEEDED(result)) result = holder->GetSizeMax(&size);
  if (FAILED(result)) {
    log_.Error(u"failed to get property bag size[0x%X]", result);
    return result;
  }
  // Save() writes over the old content from the start, so a shorter bag would leave old bytes
  // behind it: with 900 bytes before and at most 700 now, the stream is cut to 700. A larger bag
  // makes the stream grow as it is written.
  if (size < old_size) result = properties_->SetSize(size);
  if (FAILED(result)) {
    log_.Error(u"failed to set properties stream size[0x%X]", result);
    return result;
  }
  result = holder->Save(properties_.get(), true);
  SUCCEEDED(result) ? log_.Info(u"persisting properties to the source ... OK")
                    : log_.Error(u"persisting properties to the source ... FAILED [0x%X]", result);
  return result;
}
