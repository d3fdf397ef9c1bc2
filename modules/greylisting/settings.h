// What greylisting reads from the configuration database. It is read as a whole: when a part fails, a SettingsFailure
// or the database's own error is thrown and all the old settings hold.
#pragma once

#include "common/perimeters/own_networks.h"
#include "modules/greylisting/exclusions.h"
#include "modules/greylisting/perimeters.h"
#include "modules/greylisting/settings_failure.h"
#include "modules/greylisting/whitelists.h"

namespace greylisting {

// Two switches in one number of the table edt.
struct GreylistState {
  // Lines of the log.
  struct Texts {
    const char16_t* only_maintained;
    const char16_t* all_on;
    const char16_t* all_off;
    const char16_t* unknown;
  };
  GreylistState(const framework::OrvelQlDbConfig& config, const framework::CModuleContext& context, const Texts& texts);

  bool is_enabled = false;
  bool is_maintained = false;
};

// The row of the table GREYLISTING.
struct GreylistRow {
  explicit GreylistRow(const framework::OrvelQlDbConfig& config);

  std::u16string path;
  bool uses_ip_allow = true;
  bool uses_email_whitelist = true;
};

struct Settings {
  Settings(framework::CModuleContext& context, lists::AutoAllowDatabase& auto_allow);

  GreylistState state;
  GreylistRow row;
  CIPAllow ip_allow;
  CDomainWhitelist whitelist;
  CExclusions exclusions;
  Perimeters perimeters;
  IPList own_networks = ReadOwnNetworks();
};

}  // namespace greylisting
