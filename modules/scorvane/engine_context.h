// Keeps a scoring engine ready for one context of the module. A thread of its own loads the first one, and then waits
// for updates of the rules: for each it makes a new engine beside the one in use, so no message waits.
#pragma once

#include <memory>
#include <mutex>

#include "modules/framework/db_config.h"
#include "modules/scorvane/shared/au_profile.h"
#include "outside/scoring/scoring.h"
#include "platform/system/named_event.h"
#include "platform/system/threads.h"

namespace scorvane {

class ScorvaneContext {
 public:
  ScorvaneContext(const framework::CModuleLogger& log, const framework::OrvelQlDbConfig& database);
  ~ScorvaneContext();

  // The engine in use; null when none could be loaded. While the first is being loaded, this waits ten seconds at most.
  std::shared_ptr<Scorvane> AwaitEngine();
  std::shared_ptr<Scorvane> engine() const;  // the same without waiting, on any thread
  // Gives the engine in use, if there is one yet, the settings that count without a new load.
  void RefreshConfig();

 private:
  HRESULT ScorvaneInitJob();  // the code of what it threw
  void ScorvaneUpdateJob();
  void Init();
  void LoadUpdates();
  void MergeAndReload();  // under the lock of all contexts
  bool ReloadEngine();
  void Record(bool is_loaded);

  std::shared_ptr<Scorvane> CreateEngine() const;
  void ApplySdkOptions(Scorvane& engine) const;
  void ApplyProxySettings(Scorvane& engine) const;
  void Install(std::shared_ptr<Scorvane> engine);

  const framework::CModuleLogger& log_;
  const framework::OrvelQlDbConfig& database_;
  const std::string data_path_;
  AuProfile profile_;

  mutable std::mutex engine_lock_;
  std::shared_ptr<Scorvane> engine_;

  const std::unique_ptr<sys::NamedEvent> update_event_;
  sys::Event stop_event_{true};
  sys::Event init_complete_{true};
  std::optional<sys::Thread> thread_;
};

}  // namespace scorvane
