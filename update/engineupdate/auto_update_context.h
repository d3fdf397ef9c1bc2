// The task: on the host's thread it counts the time and asks for updates, which its update thread carries out.
#pragma once

#include "update/engineupdate/failure_log.h"
#include "update/engineupdate/update_thread.h"

namespace engineupdate {

constexpr LONG kSecondsPerTick = 2;

class AutoUpdateContext {
 public:
  AutoUpdateContext();
  ~AutoUpdateContext();

  // Throws when the task cannot work. From then on the update thread runs. `tick` is in milliseconds.
  void Start(DWORD tick);
  void Run(sys::Event& stop);

 private:
  const framework::CModuleLogger& log() const { return module_.logger(); }
  com::Ptr<_Connection> OpenDbConnection() const;
  void Tick();
  void StartDownload();

  framework::CModuleObject module_{kModuleName};
  DWORD tick_ = 0;
  LONGLONG elapsed_seconds_ = 0;  // since the last update that the loop has asked for
  std::optional<UpdateThread> updater_;
};

}  // namespace engineupdate
