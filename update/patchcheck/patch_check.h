// Asks for patches and mails their list to the administrator: as a task, and for whoever wants one check at once.
#pragma once

#include <mutex>

#include "outside/patchprobe/patchprobe.h"
#include "update/frame/update_task.h"

namespace patchcheck {

struct Patches {
  DWORD count = 0;
  std::u16string first_url;
};

class PatchCheck : public update::UpdateTask {
 public:
  PatchCheck(const char* title, std::u16string_view registry_root, std::u16string_view application_folder);

  // Whether or not the task is switched on. The log tells a failure.
  HRESULT PatchUpdate(sys::Event& stop, Patches* found);
  // From any thread.
  void CancelPendingCheck();

 private:
  using Probe = std::unique_ptr<PatchProbe, HRESULT (*)(PatchProbe*)>;

  void ReadSettings() override;
  void ReadRegistrySettings() override;
  void Check(sys::Event& stop) override;
  DWORD NextPeriod() override { return interval_; }
  void TellPeriod(DWORD before, DWORD now) const override;

  HRESULT OpenProbe(Probe* probe);
  HRESULT RunPatchCheckWorker(sys::Event& stop, PatchProbe* probe, DWORD* count);
  void SendPatchList(const PatchProbe* probe, const Patches& patches) const;
  void AppendPatchEntry(const PatchProbe* probe, DWORD index, std::u16string& body) const;

  DWORD interval_ = 1440;  // minutes
  DWORD patch_id_ = 0;
  std::mutex pending_lock_;
  PatchProbe* pending_ = nullptr;  // while a cancel can reach its check
};

}  // namespace patchcheck
