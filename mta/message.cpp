/*
 * Carries one mail through the engine. The setters gather sender, recipients and stream; PM then
 * parses a working copy of the stream, puts the MIME objects and the envelope into the property
 * bag, and lets the context run its modules on that bag. Afterwards changes are written back, the
 * monitor gets its lines, and the mail's objects leave the bag. The bag is the shared state: the
 * caller's properties go in through setProp, and the modules' verdicts are read from it. The
 * stream and the envelope must be set before PM.
 */
#include "mta/message.h"

#include "msgobjects/valuebag/valuebag.h"
#include "mta/bag.h"
#include "mta/context.h"
#include "mta/deeds.h"
#include "mta/mail_parts.h"
#include "mta/module_context.h"
#include "mta/mta.h"
#include "mta/properties.h"
#include "mta/save_message.h"
#include "mta/seen_messages.h"
#include "mta/trial.h"
#include "mta/working_copy.h"
#include "mta/worksheet.h"
#include "platform/com/handles.h"
#include "platform/com/safearray.h"
#include "platform/com/stream.h"
#include "platform/system/clock.h"
#include "platform/system/machine.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace {

// Written only when a mail has no Message-ID, and looked up as the second choice, so a mail that
// comes again keeps the id it was given.
constexpr char kGeneratedId[] = "x-orvel-ql-message-id";

// Without regard to the engine: a message that passes several is reported once. What is scanned at the end of DATA
// comes again afterwards, and its final verdict counts too.
SeenMessages& ReportedMessages(DWORD engine_id) {
  static SeenMessages reported, reported_at_end_of_data;
  return engine_id == kSourceEndOfData ? reported_at_end_of_data : reported;
}

std::u16string GenerateMessageId() {
  const text::DateTime now = sys::LocalTime();
  const GUID random = sys::NewGuid();
  // Date and time are hexadecimal without padding, so 15 March 2024 begins with "7E83F". Different
  // times can give the same digits; the random numbers keep the ids apart.
  return text::Format(u"<%X%X%X%X%X%X%lu%lu%lu%0.8lu@%s>", now.year, now.month, now.day, now.hour, now.minute,
                      now.second, random.data2, random.data4[6], random.data4[7], random.data1, sys::ComputerName());
}

// An array of texts, all of which the caller fills in.
com::Variant NewTexts(UINT dimensions, const SAFEARRAYBOUND* bounds) {
  com::Variant value;
  value.parray = SafeArrayCreate(VT_BSTR, dimensions, bounds);
  if (!value.parray) throw std::bad_alloc();
  // Set only once the array exists, so that the variant doesn't claim an array it lacks.
  value.vt = VT_ARRAY | VT_BSTR;
  return value;
}

BSTR NewDecimal(DWORD number) {
  // The largest DWORD, 4294967295, has ten digits, which leaves one place to spare.
  char16_t digits[11];
  return com::NewBstr({digits, text::FormatTo(digits, std::size(digits), u"%lu", number)});
}

}  // namespace

// A failure to create the bag is not thrown but leaves bag_ null. The setters then return false or
// E_FAIL, and PM refuses the message.
CIMessage::CIMessage(CMTAContext* context) : context_(context) {
  context_->Trace(u"this[0x%X],CIMessage::CIMessage,Creating property bag...", this);
  if (FAILED(CreatePropertyHolder(bag_.Out()))) {
    context_->Error(u"this[0x%X],CIMessage::CIMessage,Creating property bag...FAILED", this);
  }
}

CIMessage::~CIMessage() {
  if (stream_) context_->Trace(u"this[0x%X],CIMessage::~CIMessage,RefCount[%lu]", this, References(stream_.get()));
}

HRESULT CIMessage::setProp(const char16_t* name, VARIANT* value) {
  return bag_ ? bag_->Write(name, value) : E_FAIL;
}

HRESULT CIMessage::getProp(const char16_t* name, VARIANT* value) {
  return bag_ ? bag_->Read(name, value, nullptr) : E_FAIL;
}

// The sender is stored in lower case and without its tag, whereas AddRecipient keeps an address as
// it was given.
bool CIMessage::SetSender(std::string_view address, DWORD flags) {
  sender_ = {text::FromAnsi(text::ToLowerAscii(ClearBATVPrefix(address))), flags};
  return bool(bag_);
}

bool CIMessage::AddRecipient(std::string_view address, DWORD flags) {
  recipients_.push_back({text::FromAnsi(address), flags});
  return bool(bag_);
}

bool CIMessage::ClearRecipientList() {
  recipients_.clear();
  return bool(bag_);
}

HRESULT CIMessage::SetIStream(IStream* stream) {
  context_->Trace(u"this[0x%X],CIMessage::SetStream", this);
  stream_ = stream;
  return bag_ ? S_OK : E_FAIL;
}

// A sender that marks its own address so that it knows its bounces again: "prvs=", a tag, "=" and the address.
std::string_view CIMessage::ClearBATVPrefix(std::string_view address) {
  constexpr std::string_view kPrefix = "prvs=";
  if (!address.starts_with(kPrefix)) return address;
  // The search starts behind the prefix, whose own "=" would be found otherwise. "prvs=tag1=joe"
  // becomes "joe"; without a second "=" the address stays whole.
  const size_t end_of_tag = address.find('=', kPrefix.size());
  if (end_of_tag == address.npos) return address;
  const std::string_view plain = address.substr(end_of_tag + 1);
  context_->Trace(u"this[0x%X],CIMessage::ClearBATVPrefix,[%S] -> [%S]", this, address, plain);
  return plain;
}

// Wraps Judge with the treatment of unreadable mails, whether the caller has marked the mail as
// such or parsing finds it out.
HRESULT CIMessage::PM(DWORD* flags) {
  if (!bag_) return E_FAIL;
  // The mere presence of the property counts, whatever its value. Judge is skipped then, so the
  // engine doesn't see the mail.
  const bool is_known = ReadProperty(bag_.get(), ORVEL_MTAMSGPROPS_IS_UNREADABLE).has_value();
  const HRESULT result = is_known ? kUnreadableMail : Judge(flags);
  // The bit is added only when the tagging has changed the mail. If Judge was skipped, it joins
  // whatever the caller had in the flags.
  if (result == kUnreadableMail && context_->TagUnreadable(stream_.get())) *flags |= kEngineModified;
  return result;
}

HRESULT CIMessage::Judge(DWORD* flags) {
  CIMessageInfo info(context_->GetEngineId());
  context_->Trace(u"this[0x%X],CIMessage::PM", this);
  TraceConnection();
  // Only kUnreadableMail is told apart, because PM acts on it; other failures become E_FAIL.
  if (const HRESULT loaded = LoadMail(); FAILED(loaded)) return loaded == kUnreadableMail ? loaded : E_FAIL;
  FollowDebugLevel();

  // Must come before the lookup of reported messages, which has the id as its key.
  const bool has_new_id = SettleMessageId();
  const bool is_trial = IsTrial(bag_.get());
  // For a trial the id isn't added, so the same mail is still new when it comes in earnest.
  const bool is_new = is_trial || ReportedMessages(info.source_id).Add(message_id_);
  context_->Trace(
      is_new ? u"this[0x%X],CIMessage::PM,Not found, Caching Message-ID[%s]" : u"this[0x%X],CIMessage::PM,Found.", this,
      message_id_);
  if (FAILED(WriteEnvelope())) return E_FAIL;
  Monitor& monitor = ModuleContext().monitor;
  if (!is_trial) monitor.CountMessage();
  FillInfo(&info);
  // Asked once, so that a mail with an arrival line also gets its verdict line if the monitor is
  // switched off in between.
  const bool is_reported = is_new && monitor.is_on();
  if (is_reported) monitor.Write(info.GetArrivalLine());

  const HRESULT result = SaveChanges(RunThroughEngine(&info, flags), flags);
  // So far the new id is only in the MIME message. It is saved after the engine's own changes, and
  // not at all for a message that failed.
  if (has_new_id && SUCCEEDED(result)) SaveMessageId(flags);
  if (is_reported) {
    Classify(result, &info);
    monitor.Write(info.GetVerdictLine());
  }
  UnloadMail(result);
  return result;
}

void CIMessage::TraceConnection() {
  const std::u16string helo = ReadText(bag_.get(), ORVEL_MTAMSGPROPS_HELO_DOMAIN);
  if (!helo.empty()) context_->Trace(u"this[0x%X],CIMessage::PM,ORVEL_MTAMSGPROPS_HELO_DOMAIN[%s]", this, helo);
  const std::u16string server = ReadText(bag_.get(), ORVEL_MTAMSGPROPS_CONNECTION_SERVER_IP_ADDRESS);
  if (!server.empty()) {
    context_->Trace(u"this[0x%X],CIMessage::PM,ORVEL_MTAMSGPROPS_CONNECTION_SERVER_IP_ADDRESS[%s]", this, server);
  }
}

// The stream and its MIME message go into the property holder for the modules.
HRESULT CIMessage::LoadMail() {
  const HRESULT created = CreateMimeMessage(context_->mime_context(), mime_message_.Out());
  ULONGLONG size = 0;
  com::Check(com::SizeOf(&*stream_, &size));
  context_->Trace(u"this[0x%X],CMTAEngine::PM,IStream size [%d]", this, size);
  if (FAILED(created)) {
    context_->Error(u"this[0x%X],CMTAEngine::PM,CreateMimeMessage FAILED,HRESULT[0x%X],return[E_FAIL]", this, created);
    return created;
  }

  // A fresh sheet for each message, on which data log records can gather during the chain;
  // RunThroughEngine writes them afterwards.
  WriteProperty(bag_.get(), ORVEL_MTA_Worksheet, com::Variant(com::Make<Worksheet>().get()));
  // The modules get this copy and not the caller's stream. What they change in it counts only
  // after WriteBack, which SaveChanges calls.
  working_copy_ = WorkingCopyOf(stream_.get());
  WriteProperty(bag_.get(), ORVEL_MTA_IStream, com::Variant(working_copy_.get()));
  // Parsing has to begin at the first byte, wherever the position stands.
  HRESULT loaded = working_copy_->Seek(0, STREAM_SEEK_SET, nullptr);
  if (SUCCEEDED(loaded)) loaded = mime_message_->Load(working_copy_.get());
  if (FAILED(loaded)) {
    context_->Error(
        u"this[0x%X],CMTAEngine::PM,Loading of IStream [0x%X] in IMimeMessage [0x%X] FAILED,HRESULT[0x%X],"
        u"return[E_FAIL]",
        this, stream_.get(), mime_message_.get(), loaded);
    return loaded;
  }
  const HRESULT written = WriteProperty(bag_.get(), ORVEL_MTA_IMimeMessage, com::Variant(mime_message_.get()));
  if (FAILED(written)) {
    context_->Error(
        u"this[0x%X],CMTAEngine::PM,Writing of IMimeMessage to PropertyBag FAILED,HRESULT[0x%X],return[E_FAIL]", this,
        written);
    return written;
  }
  context_->Trace(u"this[0x%X],CMTAEngine::PM,IMimeMessage [0x%X] successefully stored in PropertyBag ,HRESULT[0x%X],",
                  this, mime_message_.get(), written);
  return S_OK;
}

// Reads the level anew for each message, so a change of the setting takes effect without a
// restart. One trace is written under the old level and one under the new; without a setting the
// level stays.
void CIMessage::FollowDebugLevel() {
  const std::optional<DWORD> level = ModuleContext().ReadDebugLevel();
  if (!level) return;
  context_->Trace(u"this[0x%X],CIMessage::PM,Setting ldebuglevel[%lu]...", this, *level);
  ModuleContext().SetDebugLevel(*level);
  context_->Trace(u"this[0x%X],CIMessage::PM,Setting ldebuglevel[%lu]...ok", this, *level);
}

// Every message gets an id; true when it had none and a new one was put into its header.
bool CIMessage::SettleMessageId() {
  bool is_generated = false;
  try {
    const auto mail = mime_message_.As<IMimeEntity>();
    // The mail's own Message-ID comes first, then an id from an earlier pass, and only then a new
    // one.
    message_id_ = FirstHeader(mail.get(), "Message-ID").value_or(u"");
    if (message_id_.empty()) message_id_ = FirstHeader(mail.get(), kGeneratedId).value_or(u"");
    if (message_id_.empty()) {
      context_->Trace(u"this[0x%X],CIMessage::PM,Generating an ID.", this);
      message_id_ = GenerateMessageId();
      com::Check(mail->SetHeader(kGeneratedId, message_id_.c_str()));
      // Reached only when the header has taken the id. After an exception it stays false, and
      // Judge has nothing to save.
      is_generated = true;
      context_->Warning(u"this[0x%X],CIMessage::PM,ID[%s], Adding...ok", this, message_id_);
    }
  } catch (const _com_error&) {
    context_->Error(u"this[0x%X],CIMessage::PM,Exception handling Message-ID.", this);
    message_id_ = u"N/A";
  }
  context_->Trace(u"this[0x%X],CIMessage::PM,ID[%s]", this, message_id_);
  WriteProperty(bag_.get(), ORVEL_MTAMSGPROPS_MESSAGE_ID, com::Variant(message_id_));
  return is_generated;
}

HRESULT CIMessage::WriteEnvelope() {
  const SAFEARRAYBOUND one_address = {2, 0};
  const com::Variant sender = NewTexts(1, &one_address);
  BSTR* const sender_texts = static_cast<BSTR*>(sender.parray->pvData);
  // Place 0 has the flags as decimal text and place 1 the address, which is where ReadSender
  // looks. The array owns the texts and frees them with itself.
  sender_texts[0] = NewDecimal(sender_.flags);
  sender_texts[1] = com::NewBstr(sender_.address);
  HRESULT written = WriteProperty(bag_.get(), ORVEL_MTASMTP_SenderEmailAddress, sender);
  if (FAILED(written)) {
    context_->Error(
        u"this[0x%X],CIMessage::PM,Failed to write ORVEL_MTASMTP_SenderEmailAddress to m_spbag,HRESULT[0x%X]", this,
        written);
    return written;
  }

  context_->Trace(u"this[0x%X],CIMessage::PM,cRecipients[%lu]", this, recipients_.size());
  const size_t count = recipients_.size();
  const SAFEARRAYBOUND bounds[] = {{ULONG(count), 0}, {2, 0}};
  com::Variant recipients = NewTexts(2, bounds);
  // A SAFEARRAY stores its first dimension fastest. With three recipients, texts[0] to texts[2]
  // are flags and texts[3] to texts[5] addresses; the address of recipient 1, element {1, 1}, is
  // texts[4].
  BSTR* const texts = static_cast<BSTR*>(recipients.parray->pvData);  // all flags, and then all addresses
  for (size_t i = 0; i < count; ++i) {
    texts[i] = NewDecimal(recipients_[i].flags);
    texts[count + i] = com::NewBstr(recipients_[i].address);
  }
  written = WriteProperty(bag_.get(), ORVEL_MTASMTP_RecipientList, std::move(recipients));
  if (FAILED(written)) {
    context_->Error(u"this[0x%X],CIMessage::PM,Failed to write ORVEL_MTASMTP_RecipientList to m_spbag,HRESULT[0x%X]",
                    this, written);
  }
  return written;
}

// A field that can't be read leaves the record's own text.
void CIMessage::FillInfo(CIMessageInfo* info) {
  const auto mail = mime_message_.As<IMimeEntity>();
  // Each field has its own catch, so one that is broken doesn't cost the record the others.
  const auto header = [&](const char* name) -> std::optional<std::u16string> {
    try {
      return FirstHeader(mail.get(), name);
    } catch (const _com_error&) {
      return std::nullopt;
    }
  };
  const std::u16string from = header("From").value_or(u"");
  // The From field is preferred; the envelope's sender stands in when it is missing, empty or
  // unreadable.
  info->senders = {BlankControls(from.empty() ? sender_.address : from)};
  info->recipients.reserve(recipients_.size());
  for (const Address& recipient : recipients_) info->recipients.push_back(BlankControls(recipient.address));
  const std::u16string unique_id = ReadText(bag_.get(), ORVEL_MTAMSGPROPS_UNIQUE_EMAIL_ID);
  if (!unique_id.empty()) info->unique_id = BlankControls(unique_id);
  if (!message_id_.empty()) info->message_id = BlankControls(message_id_);
  if (const auto subject = header("Subject")) info->subject = BlankControls(*subject);
}

HRESULT CIMessage::RunThroughEngine(CIMessageInfo* info, DWORD* flags) {
  // The bag carries a number instead of a pointer, since info lives on the stack of Judge. The
  // handle is removed right after the chain, so the number left in the bag no longer leads to it.
  const DWORD handle = com::PutHandle(info);
  WriteProperty(bag_.get(), ORVEL_MTA_MessageInfo, com::Variant(handle));
  const HRESULT result = context_->ProcessMessage(bag_.get(), 0, flags);
  com::RemoveHandle(handle);
  const com::Ptr<Worksheet> worksheet = Worksheet::In(bag_.get());
  bool is_recorded = true;
  // A record that can't be written doesn't stop the next ones or change the result of the mail.
  // However many fail, one deed is added.
  for (const auto& [log, content] : worksheet->records) {
    const HRESULT logged = log->Log(content.get());
    if (SUCCEEDED(logged)) continue;
    context_->Error(u"this[0x%X],CIMessage::PM,Submitting to DATALOG failed [%#X]", this, logged);
    is_recorded = false;
  }
  if (!is_recorded) {
    AddDeed(bag_.get(),
            {.actions = kNotRecorded, .filter = u"the data log", .reason = u"see log/dataloglog1.orvel_log.txt"});
  }
  context_->Trace(u"this[0x%X],CIMessage::PM,dwResult[%lu]", this, *flags);
  return result;
}

// A change that can't be saved fails the message, as it would have within the chain.
HRESULT CIMessage::SaveChanges(HRESULT result, DWORD* flags) {
  const HRESULT saved = WriteBack(working_copy_.get());
  // Otherwise the flags are cleared below, because they may announce a change that was not saved.
  // An earlier failure of the engine keeps its code; the error of saving only replaces a success.
  if (SUCCEEDED(saved)) return result;
  context_->Error(u"this[0x%X],CIMessage::PM,ID[%s], Saving...FAILED,HRESULT[0x%X]", this, message_id_, saved);
  *flags = 0;
  return FAILED(result) ? result : saved;
}

// Saves the MIME message into the working copy and that into the stream, in this order. Unlike in
// SaveChanges, a failure is only logged and the verdict stands, as the mail merely lacks the added
// id.
void CIMessage::SaveMessageId(DWORD* flags) {
  HRESULT saved = SaveMessage(mime_message_.get(), working_copy_.get());
  if (SUCCEEDED(saved)) saved = WriteBack(working_copy_.get());
  if (SUCCEEDED(saved)) {
    *flags |= kEngineModified;
  } else {
    context_->Error(u"this[0x%X],CIMessage::PM,ID[%s], Saving...FAILED,HRESULT[0x%X]", this, message_id_, saved);
  }
}

// A failure outweighs spam, and spam outweighs the whitelist. A property that can't be read counts
// as false.
void CIMessage::Classify(HRESULT result, CIMessageInfo* info) {
  // One VARIANT serves all reads: each converts to the type of the first value found.
  com::Variant value;
  const auto is_true = [&](const char16_t* name) {
    return SUCCEEDED(bag_->Read(name, &value, nullptr)) && value.iVal == VARIANT_TRUE;
  };
  if (FAILED(result)) {
    info->SetResult(kResultFailed);
  } else if (is_true(ORVEL_ASEMSGPROPS_SPAM)) {
    info->SetResult(kResultBlocked);
  } else if (is_true(ORVEL_ASEMSGPROPS_WHITELISTED)) {
    info->SetResult(kResultWhitelisted);
  } else {
    info->SetResult(kResultOk);
  }
  info->status_text = context_->strings().GetItem(info->result_code);
  if (info->result_code == kResultOk) return;

  // A failed message names the module that failed, others the module behind the verdict. Without
  // the property the record keeps its own text, and a value that is no text gives "N\A".
  const auto module = ReadProperty(
      bag_.get(), FAILED(result) ? ORVEL_ASEMSGPROPS_FAILED_MODULE_NAME.text : ORVEL_ASEMSGPROPS_MODULE_NAME.text);
  if (module) info->module_name = module->vt == VT_BSTR ? BlankControls(com::View(module->bstrVal)) : u"N\\A";
}

// Takes the mail's objects out of the bag, which itself stays, so that the caller can still read
// the verdict through getProp. It must come last, as the steps before it use the worksheet and the
// working copy.
void CIMessage::UnloadMail(HRESULT result) {
  context_->Trace(u"this[0x%X],CIMessage::PM,RefCount[%lu],return[0x%X]", this, References(stream_.get()), result);
  bag_->Write(ORVEL_MTA_IMimeMessage, nullptr);
  context_->Trace(u"this[0x%X],CIMessage::PM,Unloading IMimeMessage [%d]", this, References(mime_message_.get()));
  bag_->Write(ORVEL_MTA_IStream, nullptr);
  context_->Trace(u"this[0x%X],CIMessage::PM,Unloading Message IStream [%d]", this, References(stream_.get()));
  bag_->Write(ORVEL_MTA_EmbeddedMimeMessage, nullptr);
  bag_->Write(ORVEL_MTA_Worksheet, nullptr);
  working_copy_.Reset();
}
