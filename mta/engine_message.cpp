// The way of a message through the engine, step by step. The modules' own steps stand in engine_chain.cpp.
#include "msgobjects/valuebag/valuebag.h"
#include "mta/bag.h"
#include "mta/deeds.h"
#include "mta/engine.h"
#include "mta/mail_parts.h"
#include "mta/mta.h"
#include "mta/properties.h"
#include "mta/trial.h"
#include "mta/waiting_room.h"
#include "platform/com/activation.h"
#include "platform/com/error.h"
#include "platform/com/handles.h"
#include "platform/system/clock.h"
#include "platform/system/long_wait.h"
#include "platform/text/compare.h"

namespace {

// Drawn before a new message's first line in MarkRepeated and after its last one in PM. A message
// that is taken up again gets no second opening line.
constexpr std::u16string_view kSeparator =
    u"---------------------------------------------------------------------------------------";
static_assert(kSeparator.size() == 87);

}  // namespace

// The returned mail goes into the bag first, so that a module's own look ahead can find it there.
// Only ReadOrigin is guarded: an exception from the steps before it reaches the caller.
void CMTAEngine::LookAhead(IPropertyBag* bag) const {
  AttachReturnedMail(bag);
  for (const CMTAModule& module : modules_) module.LookAhead(bag);
  com::Guard([&] { return ReadOrigin(bag); });  // what fails is done in the message's turn
}

// Leaves the message a retriever that has read the Received lines. Whom to judge is up to the engine's own, which has
// the configuration: so no module sees this one.
HRESULT CMTAEngine::ReadOrigin(IPropertyBag* bag) {
  // A retriever of its own, since this one stays with the message while the engine's retriever_
  // may be busy with another. LoadRetriever later loads from it in place of the stream and then
  // puts retriever_ in the same property.
  const auto retriever = com::Create<IInfoRetriever>(CLSID_InfoRetriever);
  const auto stream = ReadProperty(bag, ORVEL_MTA_IStream);
  if (!retriever || !stream) return E_FAIL;
  com::Ptr<IPropertyBag> source;
  com::Check(CreatePropertyHolder(source.Out()));
  WriteProperty(source.get(), infofetch::kStreamType, com::Variant(DWORD(0)));
  com::Check(retriever->LoadMessage(stream->Object<IStream>().get(), source.get()));
  com::Variant servers;
  // The answer is dropped and its result not checked. The call is there to have the Received lines
  // read now, so that this work is done before the message's turn.
  retriever->GetProp(infofetch::kGetAllIps, &servers);
  return WriteProperty(bag, ORVEL_MTA_InfoRetriever, com::Variant(retriever.get()));
}

// Takes a message through the engine in one or more rounds. A round that ends with questions on
// the worksheet returns S_OK early; once AskQuestions has dealt with them, a further call with the
// same message goes on with the chain. Only the first round takes the mail, sorts the recipients
// and marks repeats, and only the last writes statistics and hands out the flags.
HRESULT CMTAEngine::PM(Message* message, DWORD* flags) {
  if (!is_initialised_) {
    log_.Error(u"CMTAEngine not initialized");
    log_.Error(u"return[E_FAIL]");
    return E_FAIL;
  }
  // Has to be read before TakeMail, which fills in info and so turns the message into a known one.
  const bool is_new = !message->info;
  if (is_new) {
    // Comes first because the next steps depend on it: a trial reads the settings counter at once,
    // gets the channels for trials and stays out of the cache of ids and the statistics.
    message->is_trial = IsTrial(message->bag);
    NoticeSettingsChange(message->is_trial);
    // SplitRecipients reads the recipients through message->info, so nothing may go on without it.
    if (const HRESULT result = TakeMail(message); FAILED(result)) return result;
    SplitRecipients(*message);
    WriteProperty(message->bag, ORVEL_MTA_Channels,
                  com::Variant(message->is_trial ? channels_.handle_for_trials() : channels_.handle()));
    *flags = 0;
    MarkRepeated(message);
  }
  // Needed in each round, since the round before has unloaded the retriever.
  if (FAILED(LoadRetriever(*message))) return E_FAIL;
  // Once per message, or a message with questions would get the same deed again in each round. It
  // asks retriever_, so the mail must be loaded by now.
  if (is_new) NoteWhoIsJudged(*message);
  RefreshActions();
  if (const HRESULT result = RunChain(message); FAILED(result)) return result;
  // Stands before the look at the questions, so that retriever_ is free for other messages while
  // this one waits.
  UnloadRetriever();
  // The caller's flags are still the 0 of the first round here, as the verdict is not complete.
  if (message->worksheet->questions) return S_OK;
  WriteStatistics(*message);
  *flags = message->flags;
  // Added to the caller's flags alone; message->flags, and with it the traced result, stays
  // without it.
  if (TurnsNoneAway()) *flags |= kEngineTurnsNoneAway;
  log_.Trace(u"dwEngineResult[%lu]", message->flags);
  log_.Trace(u"return[S_OK]");
  log_.Trace(u"Message-ID[%s] <-----", message->id);
  context_->Trace(kSeparator);
  return S_OK;
}

// Works without a message. The settings counter has to be looked at first, because a change is
// what makes RefreshActions read again.
ActionConfig CMTAEngine::FindTag() {
  NoticeSettingsChange(false);
  RefreshActions();
  return actions_.FindTag();
}

// A module whose questions fail finds them without answers.
void CMTAEngine::AskQuestions(Message* message) const {
  // Taken off the worksheet before they are asked, whether or not asking succeeds. Otherwise PM
  // would find the old questions after the next round and stop again.
  const com::Ptr<Worksheet::Questions> questions = std::exchange(message->worksheet->questions, nullptr);
  if (!questions) return;
  // Hundreds may wait here, and the mails within a mail stay in memory as long as its texts are kept.
  message->worksheet->shown_texts.clear();
  const DWORD start = sys::TickCount();
  const HRESULT result = com::Guard([&] {
    // Both objects last just as long as the asking and are given up in reverse order, also when
    // Ask throws. Ask's own result is not looked at: only an exception makes this a failure.
    const sys::LongWait wait;
    const WaitingRoom::Place place(&WaitingRoom::OfProcess(), questions.get(), message->is_large);
    return questions->Ask(), S_OK;
  });
  if (FAILED(result)) log_.Error(u"Questions of [%s]...FAILED[%#X]", modules_[message->next].name(), result);
  // The wait counts for the module that asked, which message->next still points to. If 20 stood
  // there and the answers took 300, it now has 320.
  message->times[message->next] += sys::TickCount() - start;
}

// Any change of the counter makes every module read its configuration again with its next message.
void CMTAEngine::NoticeSettingsChange(bool at_once) {
  const DWORD refresh = at_once ? poller_.RefreshOfThisMoment() : poller_.refresh();
  log_.Trace(u"refresh[%lu]", refresh);
  if (refresh == last_refresh_) return;
  log_.Trace(u"Queueing refresh context...");
  last_refresh_ = refresh;
  for (CMTAModule& module : modules_) module.needs_refresh = true;
  // RefreshActions and LoadRetriever look at these two, and SplitRecipients asks local_domains_
  // whether it is current.
  are_actions_current_ = is_retriever_current_ = false;
  local_domains_.Forget();
  log_.Trace(u"Queueing refresh context...ok");
}

// Fills info, stream and mime_message from the bag. The checks stop at the first thing missing, so
// at most one of the two objects is named in the log, and missing message info is not logged at
// all.
HRESULT CMTAEngine::TakeMail(Message* message) {
  const auto take = [&]<class Interface>(const char16_t* property, std::u16string_view name,
                                         com::Ptr<Interface>* object) {
    const auto value = ReadProperty(message->bag, property);
    if (value) *object = value->Object<Interface>();
    if (!*object) log_.Error(u"Unable to read %s from PropertyBag,return[E_FAIL]", name);
    return bool(*object);
  };
  const auto info = ReadProperty(message->bag, ORVEL_MTA_MessageInfo);
  // The bag carries a number, which GetHandle turns back into the object.
  if (info) message->info = static_cast<const CIMessageInfo*>(com::GetHandle(info->ulVal));
  // One place for each module, in the order of the chain. AskQuestions adds to these by index, and
  // the statistics print them under the modules' names.
  message->times.assign(modules_.size(), 0);
  message->start = sys::TickCount();
  const bool is_complete = message->info && take(ORVEL_MTA_IStream, u"ORVEL_MTA_IStream", &message->stream) &&
                           take(ORVEL_MTA_IMimeMessage, u"ORVEL_MTA_IMimeMessage", &message->mime_message);
  return is_complete ? S_OK : E_FAIL;
}

// A delivery report brings along the mail that it reports on; modules judge that one.
void CMTAEngine::AttachReturnedMail(IPropertyBag* bag) const {
  try {
    const auto message = ReadProperty(bag, ORVEL_MTA_IMimeMessage);
    const auto mail = message ? message->Object<IMimeEntity>() : nullptr;
    if (!mail || !IsDeliveryReport(mail.get())) return;
    const auto parts = Children(mail.get());
    // The first fitting part counts. Case is ignored, so "Message/RFC822" fits as well.
    const auto returned = std::find_if(parts.begin(), parts.end(), [](const auto& part) {
      return text::EqualNoCaseAscii(ContentTypeOf(part.get()), u"message/rfc822");
    });
    if (returned == parts.end()) return;
    com::Ptr<IUnknown> data;
    com::Check((*returned)->GetData(data.Out()));
    com::Ptr<IMimeMessage> embedded;
    // The part's data is loaded into a message object of its own, so that modules can read the
    // returned mail's headers and parts like those of any other mail.
    com::Check(CreateMimeMessage(mime_context(), embedded.Out()));
    com::Check(embedded->Load(data.get()));
    log_.Trace(u"DSN decected - Adding embedded email to propertybag.");
    com::Check(WriteProperty(bag, ORVEL_MTA_EmbeddedMimeMessage, com::Variant(embedded.get())));
    log_.Trace(u"Embedded IMimeMessage [0x%X] successefully stored in PropertyBag ,HRESULT[0x%X],", embedded.get(),
               S_OK);
  } catch (const _com_error& error) {
    // The one error that is passed on to the caller rather than logged.
    if (error.Error() == kUnreadableMail) throw;
    log_.Trace(u"COM Exception while created embedded IMimeMessage [%s]", error.ErrorMessage());
  }
}

// Are the recipients our own, others, or both?
void CMTAEngine::SplitRecipients(const Message& message) {
  try {
    // Read only after a settings change or a failed attempt. A failure is logged and the message
    // goes on, with the list possibly empty.
    if (!local_domains_.are_current()) local_domains_.Read(channels_.Get<_Recordset>(QLCHAN_DOMAINS_LOCALDOMAINS));
  } catch (const _com_error& error) {
    log_.Error(u"COM Exception caught [%s] [%#X]", error.ErrorMessage(), error.Error());
  }
  if (local_domains_.empty()) log_.Trace(u"Local domain list is empty.");
  // With an empty list nobody can be found to be local: the loop ends at once and the result is
  // kNoLocalRecipients, as it is for a message without recipients.
  bool has_local = false, has_remote = local_domains_.empty();
  log_.Trace(u"cRecipients[%li]", message.info->recipients.size() - 1);
  for (const std::u16string& recipient : message.info->recipients) {
    if (local_domains_.empty() || (has_local && has_remote)) break;
    const bool is_local = local_domains_.Has(text::Address(recipient));
    log_.Trace(is_local ? u"Local recipient found." : u"Remote recipient found.");
    (is_local ? has_local : has_remote) = true;
  }
  const DWORD kinds = !has_local ? kNoLocalRecipients : has_remote ? kLocalAndRemoteRecipients : kOnlyLocalRecipients;
  WriteProperty(message.bag, ORVEL_MTASMTP_MC_Recipients, com::Variant(kinds));
  log_.Trace(u"ORVEL_MTASMTP_MC_Recipients[%lu]", kinds);
}

void CMTAEngine::MarkRepeated(Message* message) {
  context_->Trace(kSeparator);
  const auto id = ReadProperty(message->bag, ORVEL_MTAMSGPROPS_MESSAGE_ID);
  // The id is kept in the message, as the closing lines and the statistics use it again.
  message->id = id && id->vt == VT_BSTR ? std::u16string(com::View(id->bstrVal)) : u"N/A";
  log_.Trace(u"Message-ID[%s] ----->", message->id);
  // Add returns true for an id that is new. For a trial it isn't called at all, so a trial's id
  // stays out of the cache and can't make a real message with the same id look repeated.
  const DWORD is_repeated = message->is_trial || seen_messages_.Add(message->id) ? 0 : 1;
  WriteProperty(message->bag, ORVEL_MTAMSGPROPS_IS_REPEATED, com::Variant(is_repeated));
  log_.Trace(u"Checked for Message-ID in cache ----->");
}

// The retriever keeps the mail of a message that failed until the next one comes.
HRESULT CMTAEngine::LoadRetriever(const Message& message) {
  const OperationLog log(context_, this, u"CMTAEngine::ProcessMessage");
  com::Ptr<IPropertyBag> bag;
  com::Check(CreatePropertyHolder(bag.Out()));
  // When the refresh fails, the mail is loaded all the same, and the flag stays false so that the
  // next load tries again.
  if (!is_retriever_current_) {
    WriteProperty(bag.get(), infofetch::kDbConnection, channels_.data()[QLCHAN_CONFIGDB_CONN]);
    const HRESULT result = retriever_->RefreshContext(bag.get());
    is_retriever_current_ = SUCCEEDED(result);
    if (FAILED(result)) {
      log.Error(u"Refresh context for InfoRetreiver...FAILED: %s [0x%X]", sys::ErrorText(DWORD(result)), result);
    }
  }
  WriteProperty(bag.get(), infofetch::kStreamType, com::Variant(DWORD(0)));
  if (const auto client = ReadProperty(message.bag, ORVEL_MTAMSGPROPS_CONNECTION_SERVER_IP_ADDRESS))
    WriteProperty(bag.get(), infofetch::kClient, *client);
  const auto known = ReadProperty(message.bag, ORVEL_MTA_InfoRetriever);  // from ReadOrigin, or the engine's own
  com::Ptr<IUnknown> source = known ? known->Object<IUnknown>() : nullptr;
  // In a later round the property holds retriever_ itself, put there at the end of this method. It
  // has been unloaded since and can't be its own source, so the stream is read instead.
  if (!source || source == retriever_) source = message.stream;
  if (const HRESULT result = retriever_->LoadMessage(source.get(), bag.get()); FAILED(result)) {
    log.Error(u"Failed to load stream in InfoRetiever");
    return result;
  }
  log.Trace(u"Message Loaded successfully in InfoRetriever");
  return WriteProperty(message.bag, ORVEL_MTA_InfoRetriever, com::Variant(retriever_.get()));
}

// Mail that another server of ours hands in is judged by who had connected there. Our own Received line, the newest,
// has only that server.
void CMTAEngine::NoteWhoIsJudged(const Message& message) const {
  com::Variant all, judged;
  if (retriever_->GetProp(infofetch::kGetConnectingIp, &judged) != S_OK) return;
  if (retriever_->GetProp(infofetch::kGetAllIps, &all) != S_OK || all.Text().starts_with(judged.Text() + u';')) return;
  AddDeed(message.bag, {.actions = kSentBy, .reason = judged.Text()});
}

// What fails is tried again with the next message.
void CMTAEngine::RefreshActions() {
  if (are_actions_current_) return;
  are_actions_current_ = SUCCEEDED(actions_.RefreshContext());
  const OperationLog log(context_, this, u"CMTAEngine::ProcessMessage");
  if (are_actions_current_) {
    log.Trace(u"Actions refreshed successfully");
  } else {
    log.Error(u"Failed to refresh actions");
  }
}

// A failure is only logged: the modules are done with this round, and their results stand.
void CMTAEngine::UnloadRetriever() {
  const HRESULT result = retriever_->UnLoadMessage();
  if (SUCCEEDED(result)) {
    log_.Trace(u"Message unloaded successfully from infofetch [%#X]", result);
  } else {
    log_.Error(u"Failed to unload message from infofetch [%#X]", result);
  }
}

// Where settings count with the next message, the caller has to bring each one.
bool CMTAEngine::TurnsNoneAway() const {
  // One module that may turn mail away is enough to make this false.
  return context_->GetEngineId() == kSourceEndOfData && !poller_.reads_at_once() &&
         std::ranges::none_of(modules_, &CMTAModule::MayTurnAway);
}

void CMTAEngine::WriteStatistics(const Message& message) {
  if (!statistics_.is_open() || message.is_trial) return;
  // The whole time runs from TakeMail to here. It includes the pauses between rounds, so it can be
  // more than the modules' times together.
  const std::u16string line = statistics_.Write(message.id, sys::TickCount() - message.start, message.times);
  log_.Trace(u"stats[%s]", line);
}
