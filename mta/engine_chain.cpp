// What the modules do with a message, and what follows from it.
#include "mta/actions/action_handler.h"
#include "mta/bag.h"
#include "mta/deeds.h"
#include "mta/engine.h"
#include "mta/mta.h"
#include "mta/properties.h"
#include "mta/save_message.h"
#include "outside/scanfw/actions.h"
#include "platform/com/error.h"
#include "platform/system/clock.h"
#include "platform/system/effort.h"

namespace {

constexpr std::u16string_view kInit = u"MTAM_InitMessage   ";
constexpr std::u16string_view kProcess = u"MTAM_ProcessMessage";
constexpr std::u16string_view kUnInit = u"MTAM_UnInitMessage ";

// What a module writes when it acts, its name among it. Nothing of an earlier module's may count for it.
void RemoveVerdict(IPropertyBag* bag) {
  if (bag->Write(QLS_ACTIONS_PROP_ACTIONING_MODULE_NAME, nullptr) == S_FALSE) return;
  for (const char16_t* name :
       {QLS_ACTIONS_PROP_BLOCK_REPORT.text, QLS_ACTIONS_PROP_DATALOG_PLUGIN_ID.text,
        QLS_ACTIONS_PROP_DATALOG_REASON_ID.text, QLS_ACTIONS_PROP_DATALOG_REASON_DETAILS.text,
        QLS_ACTIONS_PROP_DATALOG_NEUTRAL_LIST.text, QLS_ACTIONS_PROP_DATALOG_NEUTRAL_LIST_TYPE.text,
        QLS_ACTIONS_PROP_CURRENT_ACTION.text, QLS_ACTIONS_PROP_FAILED_ACTIONS.text}) {
    bag->Write(name, nullptr);
  }
}

// A module acts when it says so, and also when it stops the chain and has named itself.
bool Acts(DWORD result, IPropertyBag* bag) {
  return result & kModuleAct ||
         (result & kModuleStop && ReadProperty(bag, QLS_ACTIONS_PROP_ACTIONING_MODULE_NAME).has_value());
}

// The first name stays.
void WriteIfNoText(IPropertyBag* bag, const char16_t* name, const std::u16string& text) {
  const auto value = ReadProperty(bag, name);
  if (!value || value->vt != VT_BSTR) WriteProperty(bag, name, com::Variant(text));
}

void NoteDeed(IPropertyBag* bag, const std::u16string& filter) {
  const auto actions = [&](const char16_t* name) {
    const auto value = ReadProperty(bag, name);
    return value ? value->ulVal : 0;
  };
  const bool is_for_nobody = ReadText(bag, QLS_ACTIONS_PROP_ACTIONING_MODULE_NAME) == kRecipientCheckId;
  AddDeed(bag, {.actions = actions(QLS_ACTIONS_PROP_CURRENT_ACTION) | (is_for_nobody ? kUnknownRecipient : 0u),
                .failed = actions(QLS_ACTIONS_PROP_FAILED_ACTIONS),
                .filter = filter,
                .reason = ReadText(bag, QLS_ACTIONS_PROP_BLOCK_REPORT)});
}

// Of a filter that would have had no say, for an earlier one has stopped the mail.
void NoteObjection(IPropertyBag* bag, const std::u16string& filter) {
  AddDeed(bag, {.actions = kOnlyObjected, .filter = filter, .reason = ReadText(bag, QLS_ACTIONS_PROP_BLOCK_REPORT)});
}

void NoteWhyNotJudged(IPropertyBag* bag, const std::u16string& filter) {
  const std::u16string reason = ReadText(bag, ORVEL_MTAMSGPROPS_NOT_JUDGED);
  if (reason.empty()) return;
  AddDeed(bag, {.actions = kNotJudged, .filter = filter, .reason = reason});
  bag->Write(ORVEL_MTAMSGPROPS_NOT_JUDGED, nullptr);
}

}  // namespace

HRESULT CMTAEngine::RunChain(Message* message) {
  for (size_t& i = message->next; i < modules_.size(); ++i) {
    CMTAModule& module = modules_[i];
    if (message->is_trial && !module.takes_trials()) continue;
    const bool is_over = message->has_ended && (!module.always_runs || message->flags & kEngineDelete);
    if (is_over && (!message->asks_on || module.always_runs)) continue;
    const DWORD start = sys::TickCount();
    DWORD result = 0;
    if (const HRESULT ran = RunModule(&module, *message, &result); FAILED(ran)) {
      if (is_over) continue;
      log_.Error(u"return[%#X]", ran);
      RecordFailure(*message, module.name());
      return ran == kUnreadableMail ? ran : E_FAIL;
    }
    message->times[i] += sys::TickCount() - start;
    if (message->worksheet->questions) return S_OK;
    NoteWhyNotJudged(message->bag, module.name());
    if (result & kModuleModified || Acts(result, message->bag)) message->worksheet->ForgetMail();

    // Behind an allow list no filter would judge.
    const bool objects = Acts(result, message->bag) && !IsTrue(message->bag, ORVEL_ASEMSGPROPS_WHITELISTED);
    if (message->is_trial) message->asks_on = objects || (message->asks_on && !Acts(result, message->bag));
    if (is_over) {
      if (objects) NoteObjection(message->bag, module.name());
      continue;
    }

    bool is_stopped = false;
    if (Acts(result, message->bag)) {
      is_stopped = CarryOutActions(module, message);
      // What was done with the mail says whether later modules judge it. Whoever is welcome meets none.
      if (!IsTrue(message->bag, ORVEL_ASEMSGPROPS_WHITELISTED)) result &= ~DWORD(kModuleStop);
    }
    if (is_stopped) {
      message->has_ended = true;
      continue;
    }
    if (FAILED(ApplyResult(module, message, result))) return E_FAIL;
    if (result & kModuleStop) {
      log_.Trace(u"MTAM_ProcessMessage[%s],STOPPING PROCESSING CHAIN", module.name());
      message->has_ended = true;
    }
  }
  return S_OK;
}

// The three calls of a module for a message. A failure of the last one is only recorded.
HRESULT CMTAEngine::RunModule(CMTAModule* module, const Message& message, DWORD* result) {
  const DWORD flags = std::exchange(module->needs_refresh, false) ? kModuleRefresh : 0;
  if (flags) log_.Trace(u"MTAM_InitMessage   [%s],REFRESHCONTEXT.", module->name());
  void* handle = nullptr;
  const auto init = [&] {
    const sys::Effort::Part part(flags ? nullptr : sys::Effort::Current());  // all mail will use what is read anew
    return module->MTAM_IM(&handle, ChannelsFor(message), flags, message.bag);
  };
  if (const HRESULT begun = Call(kInit, *module, message, init); FAILED(begun)) return begun;

  RemoveVerdict(message.bag);
  const bool was_spam = IsTrue(message.bag, ORVEL_ASEMSGPROPS_SPAM);
  const auto process = [&] { return module->MTAM_PM(handle, result, ChannelsFor(message), message.bag); };
  const HRESULT processed = Call(kProcess, *module, message, process);
  log_.Trace(u"MTAM_ProcessMessage[%s],dwModuleResult[%lu]", module->name(), *result);
  // A module says also when it has found nothing. That takes back no other's objection.
  if (was_spam && !IsTrue(message.bag, ORVEL_ASEMSGPROPS_SPAM)) {
    WriteProperty(message.bag, ORVEL_ASEMSGPROPS_SPAM, com::Variant(true));
  }

  const auto uninit = [&] { return module->MTAM_UM(handle, ChannelsFor(message), message.bag); };
  if (FAILED(Call(kUnInit, *module, message, uninit)) && SUCCEEDED(processed)) RecordFailure(message, module->name());
  return processed;
}

// The module's own result, or the code of the COM error that it raised.
template <class Body>
HRESULT CMTAEngine::Call(std::u16string_view name, const CMTAModule& module, const Message& message, Body body) {
  const auto trace = [&](std::u16string_view outcome) {
    if (!context_->LogsLevel(2)) return;
    log_.Trace(u"%s[%s],RefCount[IM:%lu][IS:%lu]...%s", name, module.name(), References(message.mime_message.get()),
               References(message.stream.get()), outcome);
  };
  trace(u"");
  HRESULT result = S_OK;
  try {
    result = body();
    if (FAILED(result)) log_.Error(u"%s[%s]...FAILED", name, module.name());
  } catch (const _com_error& error) {
    log_.Error(u"%s[%s]...COM Exception: %s [%#X]", name, module.name(), error.ErrorMessage(), error.Error());
    result = error.Error();
  }
  trace(SUCCEEDED(result) ? u"ok" : u"");
  return result;
}

// Whether the chain ends here. An action that fails is noted, and keeps no later module from judging the mail.
bool CMTAEngine::CarryOutActions(const CMTAModule& module, Message* message) {
  bool is_stopped = false;
  HRESULT result = S_OK;
  try {
    result = actions_.ExecuteAction(message->bag, &message->flags, &is_stopped);
    if (FAILED(result)) log_.Error(u"Error returned while executing action [%#X]", result);
  } catch (const _com_error& error) {
    log_.Error(u"COM Exception caught while executing action [%s]", error.ErrorMessage());
    result = error.Error();
  }
  if (FAILED(result)) {
    WriteProperty(message->bag, ORVEL_ASEMSGPROPS_FAILED_MODULE_NAME, com::Variant(u"Middle Layer"));
  }
  WriteIfNoText(message->bag, ORVEL_ASEMSGPROPS_MODULE_NAME, module.name());
  NoteDeed(message->bag, module.name());
  return is_stopped;
}

// The bits of a module's result become flags of the engine.
HRESULT CMTAEngine::ApplyResult(const CMTAModule& module, Message* message, DWORD result) {
  // A trusted sender is not turned away, though the word of an allow list holds the delay bit.
  const bool is_welcome =
      context_->GetEngineId() == kSourceEndOfData && IsTrue(message->bag, ORVEL_ASEMSGPROPS_WHITELISTED);
  static constexpr struct {
    DWORD bit;
    DWORD flag;
    const char16_t* name;
  } kEffects[] = {
      {kModuleModified, kEngineModified, u"MODIFY"}, {kModuleDelete, kEngineDelete, u"DELETE"},
      {kModuleReject, kEngineReject, u"REJECT"},     {kModuleNoNdr, kEngineNoNdr, u"NONDR"},
      {kModuleDelay, kEngineDelay, u"DELAY"},
  };
  for (const auto& effect : kEffects) {
    if (!(result & effect.bit) || (effect.bit == kModuleDelay && is_welcome)) continue;
    log_.Trace(u"MTAM_ProcessMessage[%s],Setting %s flag for sink", module.name(), effect.name);
    message->flags |= effect.flag;
  }
  if (!(result & kModuleModified)) return S_OK;
  const HRESULT saved = SaveMessage(message->mime_message.get(), message->stream.get());
  if (FAILED(saved)) {
    log_.Error(u"MTAM_ProcessMessage[%s],Error while saving IMimeMessage to IStream [%#X]", module.name(), saved);
  } else {
    log_.Trace(u"PersistIMessage,Successfully saved IMimeMessage to IStream [hr=%#X] [ds:%d]", saved, 0);
  }
  return saved;
}

void CMTAEngine::RecordFailure(const Message& message, const std::u16string& name) {
  WriteIfNoText(message.bag, ORVEL_ASEMSGPROPS_FAILED_MODULE_NAME, name);
}
