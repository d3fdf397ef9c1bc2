// The address and domain whitelist as a content module.
#include "modules/lists/allow_form.h"
#include "modules/whitelist/domain_whitelist.h"

const framework::ModuleForm framework::kModule = lists::AllowListForm({
    .log_name = "ase_whitelist",
    .display_name = u"Email Address Whitelist",
});

std::unique_ptr<framework::CModuleContext> framework::NewModuleContext(CModuleObject& module) {
  return std::make_unique<whitelist::CDomainWhitelist>(module);
}
