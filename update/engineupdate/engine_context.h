// The task's own scoring engine. It scores no mail: it fetches rules into the update folder and tries them there.
#pragma once

#include "modules/scorvane/shared/sdk_settings.h"

namespace engineupdate {

class ScorvaneContext {
 public:
  ScorvaneContext(const framework::OrvelQlDbConfig& database, const std::string& data_path);
  ~ScorvaneContext();

  // Gives it all its options, and loads the rules that were fetched so far. Throws when that fails.
  void Init();
  // The proxy and the name server; the other options are read only at the start.
  void ReloadConfig();

  Scorvane& engine() { return engine_; }

 private:
  void LoadConfig(bool is_first);
  void ApplyProxySettings();
  void LogProxySettings(const scorvane::ProxySettings& proxy) const;
  std::string CredentialsOf(const scorvane::ProxySettings& proxy) const;
  bool Change(const char* option, const std::string& value);

  const framework::CModuleLogger& log_;
  const framework::OrvelQlDbConfig& database_;
  Scorvane engine_;
  std::set<std::string> own_options_;  // set for the engine alone; the settings of all updates leave them
};

}  // namespace engineupdate
