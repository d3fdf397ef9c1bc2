// The thread that fetches rules whenever the trigger event is set, and hands them over to the scoring module. In
// between it takes changed settings. The object's end aborts a running update.
#pragma once

#include "platform/system/named_event.h"
#include "platform/system/threads.h"
#include "update/engineupdate/engine_context.h"
#include "update/engineupdate/messenger.h"

namespace engineupdate {

class UpdateThread {
 public:
  // Throws when no update could work. `tick` is in milliseconds.
  UpdateThread(framework::CModuleObject& module, com::Ptr<_Connection> connection, DWORD tick);
  ~UpdateThread();

  // For other threads.
  scorvane::ProfileRow profile() const { return profile_.row(); }
  bool is_updating() const { return running_event_->IsSet(); }
  void Trigger() { trigger_event_->Set(); }

 private:
  void Run();
  void ReloadConfigIfChanged();
  void SetUpdateRunning(bool is_running);
  void Update();
  int DownloadRules(const std::string& folder);
  bool IsKilled();
  Outcome ProcessDownloadResult(int result, const std::string& folder);
  Outcome FinishEarlierUpdate(const std::string& folder);
  Outcome HandOver(const std::string& folder);
  Outcome FailedReload(int status) const;

  const framework::CModuleLogger& log_;
  const DWORD tick_;
  LONG refresh_counter_;  // read before the settings, so that no change slips in between
  framework::OrvelQlDbConfig database_;
  scorvane::AuProfile profile_;
  Messenger messenger_;
  std::optional<ScorvaneContext> context_;

  const std::unique_ptr<sys::NamedEvent> trigger_event_;
  const std::unique_ptr<sys::NamedEvent> kill_event_;
  const std::unique_ptr<sys::NamedEvent> running_event_;
  const std::unique_ptr<sys::NamedEvent> update_event_;
  sys::Event kill_requested_{true};
  std::optional<sys::Thread> thread_;
};

}  // namespace engineupdate
