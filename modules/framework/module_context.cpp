#include "modules/framework/module_context.h"

#include "modules/framework/exception.h"
#include "mta/module.h"
#include "mta/properties.h"
#include "outside/scanfw/actions.h"
#include "platform/com/error.h"

namespace framework {

void CModuleContext::Init(VARIANT* channels) {
  LogInfo(*this, kModule.database);
  db_config_.emplace(module_.logger(), GetConfigDbConnection(channels));
  db_config_->RefreshAdminEmail();
  LogInfo(*this, kModule.registry);
  reg_config_.emplace();
  CustomInit(channels);
}

void CModuleContext::BindMessage(IPropertyBag* bag) {
  com::Variant mail;
  const HRESULT result = bag->Read(ORVEL_MTA_IMimeMessage, &mail, nullptr);
  if (FAILED(result)) throw HResultException(u"Failed to retrieve MimeMsg", result, u"MTAM_InitMessage3");
  message_.SetMimeMessage(mail.Object<IUnknown>().get());
  message_.SetPropertyBag(bag);
}

DWORD CModuleContext::WriteVerdict(IPropertyBag* bag, const ModuleVerdict& verdict) {
  LogInfo(*this, u"Setting actions data ...");
  LogInfo(*this, u"Spam detected, Stopping ASE Chain [%d]...", kModuleStop);
  Write(bag, QLS_ACTIONS_PROP_ACTIONING_MODULE_NAME, com::Variant(kModule.module_id));
  LogInfo(*this, u"Setting block report to: '%s'", verdict.block_report);
  Write(bag, QLS_ACTIONS_PROP_BLOCK_REPORT, com::Variant(verdict.block_report));
  Write(bag, QLS_ACTIONS_PROP_DATALOG_PLUGIN_ID, Number(VT_INT, kModule.plugin_id));
  Write(bag, QLS_ACTIONS_PROP_DATALOG_REASON_ID, com::Variant(verdict.reason_id));
  Write(bag, QLS_ACTIONS_PROP_DATALOG_REASON_DETAILS, Number(VT_INT, 0));
  return kModuleStop;
}

void CModuleContext::MarkMessage(IPropertyBag* bag, bool is_hit) {
  Write(bag, ORVEL_ASEMSGPROPS_SPAM, Number(VT_I2, is_hit ? VARIANT_TRUE : VARIANT_FALSE));
}

void CModuleContext::Write(IPropertyBag* bag, const char16_t* name, com::Variant value) {
  com::Check(bag->Write(name, &value));
}

com::Variant CModuleContext::Number(VARTYPE type, LONG value) {
  return com::Variant(value).As(type);
}

}  // namespace framework
