// The task's log is silent without Debug. What an administrator has to learn in any case is written through this.
#pragma once

#include "modules/framework/module_object.h"
#include "modules/framework/reg_config.h"
#include "platform/text/convert.h"

namespace engineupdate {

constexpr char kModuleName[] = "AuScorvane";

inline framework::CModuleLogger FailureLog() {
  const auto folder = framework::OrvelRegConfig().ReadLogDir();
  return {folder ? text::ToUtf8(*folder) : framework::CModuleObject::GetModuleFolder(), kModuleName, true};
}

}  // namespace engineupdate
