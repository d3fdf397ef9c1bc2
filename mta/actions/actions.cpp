#include "mta/actions/actions.h"

#include "common/context/module_settings.h"
#include "mta/actions/verdict_record.h"
#include "mta/bag.h"
#include "mta/module.h"
#include "mta/module_context.h"
#include "mta/mta.h"
#include "mta/properties.h"
#include "platform/com/handles.h"
#include "platform/system/registry.h"

namespace {

struct Choice {
  DWORD actions;  // bits of QLS_ACTION
  std::u16string_view csv_action;
};

// A sender who still waits for an answer gets one, unless he is trusted: nothing else is done with his mail yet.
Choice ChooseActions(DWORD engine_id, DWORD configured, bool is_welcome) {
  if (engine_id != kSourceEndOfData) return {is_welcome ? configured | QLS_ACTION_WHITELISTED : configured, u""};
  const DWORD record = configured & QLS_ACTION_WRITE_CSV_RECORD;
  if (is_welcome) return {QLS_ACTION_WHITELISTED | record, u""};
  if (configured & QLS_ACTION_DELAY_TRANSMISSION) return {QLS_ACTION_DELAY_TRANSMISSION | record, u"Delay email"};
  return {QLS_ACTION_DELETE | record, u"Reject email"};
}

}  // namespace

HRESULT CMTAActions::Init(VARIANT* channels, CIMTAContext* context) {
  channels_ = channels;
  context_ = context;
  const HRESULT result = RefreshContext();
  const OperationLog log(context_, this, u"CMTAActions::Init");
  if (FAILED(result)) {
    log.Error(u"Initializating Unsuccessful [%#X]", result);
  } else {
    log.Trace(u"Initializating successful [%#X]", result);
  }
  return result;
}

HRESULT CMTAActions::RefreshContext() {
  const OperationLog log(context_, this, u"CMTAActions::RefreshContext");
  const com::Variant channel(channels_[QLCHAN_CONFIGDB_CONN]);
  if (channel.vt != VT_DISPATCH) {
    log.Error(u"Failed to get Configuration DB channel (%d)", channel.vt == VT_EMPTY ? 1 : 2);
    return E_FAIL;
  }
  const HRESULT result = ReadConfigs(channel.Object<_Connection>());
  if (FAILED(result)) return result;
  ReadSwitches();
  log.Trace(u"RefreshContext performed successfully [%#X]", result);
  return result;
}

void CMTAActions::ReadSwitches() {
  sys::RegKey config;
  config.Open(sys::RegRoot::kLocalMachine, ModuleContext().Text(MCXPROP_CONFIGREGKEY));
  is_datalog_on_ = config.Number(u"ASDATALOG_LogDisable").value_or(0) == 0;
  marks_for_archives_ = config.Number(u"addlbspamxheader") == 1u;
}

HRESULT CMTAActions::ReadConfigs(const com::Ptr<_Connection>& connection) {
  constexpr char16_t kQuery[] = u"SELECT * FROM actions";
  const OperationLog log(context_, this, u"CMTAActions::RefreshContext");
  const com::Ptr<_Recordset> rows = ado::NewRecordset();
  try {
    rows->Open(kQuery, connection);
  } catch (const _com_error& error) {
    log.Error(u"COM error when executing query on Config database [%s]", kQuery);
    log.Error(u"%s [%#X]", error.ErrorMessage(), error.Error());
    log.Error(u"Error when executing query on Config database [%#X]", error.Error());
    return error.Error();
  }
  ActionConfigs configs;
  try {
    for (; !rows->Eof(); rows->MoveNext()) configs[rows->Field(u"stringid").Text()] = ReadActionConfig(*rows);
  } catch (const _com_error& error) {
    log.Error(u"Failed to retrieve fields from Actions recordset");
    return error.Error();
  }
  configs_ = std::move(configs);
  return S_OK;
}

ActionConfig CMTAActions::ConfigOf(const std::u16string& module_id) const {
  const auto found = configs_.find(module_id);
  return found == configs_.end() ? ActionConfig() : found->second;
}

HRESULT CMTAActions::ExecuteAction(IPropertyBag* message, DWORD* engine_flags, bool* stop) {
  const OperationLog log(context_, this, u"CMTAActions::ExecuteAction");
  const std::u16string earlier_module = ReadText(message, ORVEL_ASEMSGPROPS_MODULE_NAME);
  log.Trace(earlier_module.empty() ? u"ExecuteAction" : u"ExecuteAction [%s]", earlier_module);
  *stop = false;

  com::Variant handle;
  const HRESULT read = message->Read(ORVEL_MTA_MessageInfo, &handle, nullptr);
  const auto* const info = static_cast<const CIMessageInfo*>(com::GetHandle(handle.ulVal));
  if (info) return RunActions(message, *info, {engine_flags, stop});
  log.Error(u"Failed to get MessageInfo from PropertyBag [%#X]", read);
  return RunActions(message, CIMessageInfo(context_->GetEngineId()), {engine_flags, stop});
}

ActionConfig CMTAActions::FindTag() const {
  const auto tags = [](const auto& config) { return config.second.actions & QLS_ACTION_TAG_SUBJECT; };
  const auto config = std::ranges::find_if(configs_, tags);
  return config == configs_.end() ? ActionConfig() : config->second;
}

HRESULT CMTAActions::CopyMessage(ActionBag* bag) const {
  const OperationLog log(context_, this, u"CMTAActions::ExecuteAction");
  try {
    bag->CopyMessageProperties();
    return S_OK;
  } catch (const _com_error& error) {
    log.Error(u"COM Exception while trying to copy data from PropertyBag [%s] [%#X]", error.ErrorMessage(),
              error.Error());
    return error.Error();
  } catch (...) {
    log.Error(u"General Exception while trying to copy data from PropertyBag");
    return E_FAIL;
  }
}

HRESULT CMTAActions::RunActions(IPropertyBag* message, const CIMessageInfo& info, const ActionOutcome& outcome) {
  ActionBag bag(context_, message, info);
  if (const HRESULT copied = CopyMessage(&bag); FAILED(copied)) return copied;
  com::Variant module_id;
  const HRESULT read = message->Read(QLS_ACTIONS_PROP_ACTIONING_MODULE_NAME, &module_id, nullptr);
  if (FAILED(read)) {
    const OperationLog log(context_, this, u"CMTAActions::ExecuteAction");
    log.Error(u"Unable to read QLS_ACTIONS_PROP_ACTIONING_MODULE_NAME from PropertyBag [%#X]", read);
    return read;
  }

  const ActionConfig config = ConfigOf(module_id.Text());
  const bool is_welcome = IsTrue(message, ORVEL_ASEMSGPROPS_WHITELISTED);
  const ActionConfig global = ConfigOf(kGlobalActions);
  const Choice choice = ChooseActions(context_->GetEngineId(), config.actions, is_welcome);
  const ActionPlan plan = {choice.actions, config, global, std::u16string(choice.csv_action)};
  // Those that the engine lends to this message: in a trial they carry nothing out.
  const auto lent = ReadProperty(message, ORVEL_MTA_Channels);
  VARIANT* const channels = lent ? static_cast<VARIANT*>(com::GetHandle(lent->ulVal)) : channels_;
  ActionExecution execution(context_, channels, &bag, plan, outcome);
  const HRESULT result = execution.CarryOut(marks_for_archives_);
  WriteProperty(message, QLS_ACTIONS_PROP_CURRENT_ACTION, com::Variant(execution.done()));
  WriteProperty(message, QLS_ACTIONS_PROP_FAILED_ACTIONS, com::Variant(execution.failed()));
  RecordVerdict(channels, message, info, execution);
  return result;
}

// A trusted sender's mail leaves no record.
void CMTAActions::RecordVerdict(VARIANT* channels, IPropertyBag* message, const CIMessageInfo& info,
                                const ActionExecution& execution) {
  if (execution.done() & QLS_ACTION_WHITELISTED) return;
  const OperationLog log(context_, this, u"CMTAActions::LogToDatalog");
  if (!is_datalog_on_) return log.Trace(u"Logged to DATALOG is disabled from the registry");
  try {
    const HRESULT result = LogToDatalog(log, channels, message, info, execution.done(), execution.details());
    if (SUCCEEDED(result)) {
      log.Trace(u"Logged to DATALOG successfully");
    } else {
      log.Error(u"Failure while logging to DATALOG [%#X]", result);
    }
  } catch (const _com_error& error) {
    log.Error(u"COM Exception while logging to DATALOG [%s] [%#X]", error.ErrorMessage(), error.Error());
  }
}
