/*
 * Takes a module from its start through each message to the properties by which the engine learns
 * the outcome. Init builds the configurations, BindMessage fills the wrapper, and WriteVerdict and
 * MarkMessage write what was found. The constant kModule decides which lines are logged, which
 * properties are written and in which types.
 */
#include "modules/framework/module_context.h"

#include "datalog/record_values.h"
#include "modules/framework/exception.h"
#include "outside/scanfw/actions.h"
#include "platform/com/error.h"

namespace framework {

// db_config() and reg_config() may be used only once this has filled them. CustomInit comes last
// so that the module's own start can rely on both.
void CModuleContext::Init(VARIANT* channels) {
  LogInfo(*this, kModule.database);
  db_config_.emplace(module_.logger(), GetConfigDbConnection(channels));
  db_config_->RefreshAdminEmail();
  if (*kModule.registry) LogInfo(*this, kModule.registry);
  reg_config_.emplace();
  CustomInit(channels);
}

void CModuleContext::BindMessage(IPropertyBag* bag) {
  message_.SetPropertyBag(bag);
  com::Variant mail;
  const HRESULT result = bag->Read(ORVEL_MTA_IMimeMessage, &mail, nullptr);
  if (SUCCEEDED(result)) return message_.SetMimeMessage(mail.Object<IUnknown>().get());
  // Here the bag is already bound, so a module that needs no mail can still use the envelope. The
  // wrapper's mail is left untouched on this path; only SetMimeMessage or Clear empties it.
  if (kModule.needs_mail) throw HResultException(u"Failed to retrieve MimeMsg", result, u"MTAM_InitMessage3");
}

DWORD CModuleContext::WriteVerdict(IPropertyBag* bag, const ModuleVerdict& verdict) {
  if (*kModule.hit) LogInfo(*this, kModule.hit);
  if (*kModule.informing) LogInfo(*this, kModule.informing, kModule.result);
  Write(bag, QLS_ACTIONS_PROP_ACTIONING_MODULE_NAME, com::Variant(kModule.module_id));
  if (*kModule.block_report) LogInfo(*this, kModule.block_report, verdict.block_report);
  Write(bag, QLS_ACTIONS_PROP_BLOCK_REPORT, com::Variant(verdict.block_report));

  const auto record = [&](const char16_t* name, VARTYPE type, LONG value) {
    // With the default RecordForm the plugin and reason numbers are written, and the neutral list
    // type is left out.
    if (type != VT_EMPTY) Write(bag, name, Number(type, value));
  };
  record(QLS_ACTIONS_PROP_DATALOG_PLUGIN_ID, kModule.record.plugin_id, kModule.plugin_id);
  record(QLS_ACTIONS_PROP_DATALOG_REASON_ID, kModule.record.reason_id, LONG(verdict.reason_id));
  record(QLS_ACTIONS_PROP_DATALOG_REASON_DETAILS, kModule.record.reason_details, verdict.reason_details);
  record(QLS_ACTIONS_PROP_DATALOG_NEUTRAL_LIST_TYPE, kModule.record.neutral_list_type, verdict.neutral_list_type);
  // Depends on the list alone, so it is written even under kNoRecord.
  if (!verdict.neutral_list.empty())
    Write(bag, QLS_ACTIONS_PROP_DATALOG_NEUTRAL_LIST, datalog::TextList(verdict.neutral_list));
  return kModule.result;
}

void CModuleContext::MarkMessage(IPropertyBag* bag, bool is_hit) {
  // A miss then leaves the property as it stands; otherwise a miss writes 0 over it.
  if (!is_hit && kModule.mark.for_hits_only) return;
  Write(bag, kModule.mark.property, Number(kModule.mark.type, is_hit ? VARIANT_TRUE : VARIANT_FALSE));
}

void CModuleContext::Write(IPropertyBag* bag, const char16_t* name, com::Variant value) {
  com::Check(bag->Write(name, &value));
}

com::Variant CModuleContext::Number(VARTYPE type, LONG value) {
  return com::Variant(value).As(type);
}

}  // namespace framework
