// How the allow lists tell the engine that a mail is welcome. They share one name for their actions, leave the spam
// mark alone and give the data log no record.
#pragma once

#include "modules/framework/module_form.h"

namespace lists {

inline framework::ModuleForm AllowListForm(framework::ModuleForm form) {
  form.module_id = u"whitelist";
  form.takes_trials = true;
  form.mark.property = ORVEL_ASEMSGPROPS_WHITELISTED;
  form.record = framework::kNoRecord;
  form.block_report = u"Setting block report to [%s]";
  if (*form.informing) form.informing = u"Informing ASE of whitelisting [%d]...";
  return WithDashes(form);
}

}  // namespace lists
