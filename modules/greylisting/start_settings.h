// What greylisting reads from the registry once, when it starts.
#pragma once

#include "modules/framework/module_context.h"
#include "modules/greylisting/maintenance.h"

namespace greylisting {

constexpr DWORD kBlockMinutes = 10;

struct StartSettings {
  explicit StartSettings(const framework::CModuleContext& context);  // reads them; what is missing or no use is usual

  std::string log_folder;  // that the database engine is told
  DWORD block_minutes = kBlockMinutes;
  MaintenancePeriods periods;
  bool needs_all_authorized = false;  // for a message to pass; otherwise one recipient is enough
  bool excludes_only_smtp = false;    // see CDomainWhitelist::IsWhitelisted
};

}  // namespace greylisting
