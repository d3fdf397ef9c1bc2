// The scoring engine's options, as the suite and its configuration database want them. A table that cannot be opened
// throws.
#pragma once

#include <set>
#include <string>

#include "modules/framework/db_config.h"
#include "outside/scoring/scoring.h"

namespace scorvane {

void ApplySdkDefaults(Scorvane& engine);
// The rows of antispam2_spamscore. One whose name is no public option's is passed over. Returns the names of the rest,
// but for refused values.
std::set<std::string> ApplySdkOverrides(const framework::CModuleLogger& log, const framework::OrvelQlDbConfig& database,
                                        Scorvane& engine);
void ApplyDnsOverride(const framework::CModuleLogger& log, const framework::OrvelQlDbConfig& database,
                      Scorvane& engine);

// The row of proxy_Settings. What cannot be read stays as it stands here.
struct ProxySettings {
  static ProxySettings Read(const framework::OrvelQlDbConfig& database);

  bool enabled = false;
  bool use_credentials = false;
  std::u16string address;
  LONG port = 8080;
  std::u16string user_name;
  std::u16string password;  // encrypted
  LONG type = 0;
};

}  // namespace scorvane
