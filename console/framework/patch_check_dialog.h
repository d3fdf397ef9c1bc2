// The window that accompanies one check for patches. It tells the outcome and closes itself.
#pragma once

#include <mutex>

#include "platform/ui/dialog.h"

struct PatchCheckContext;

namespace console {

class CPatchCheckDlg final : public ui::Dialog {
 public:
  enum class Outcome { kNoPatch, kPatches, kCancelled, kFailed, kInProgress };

  CPatchCheckDlg();

  // After DoModal.
  Outcome outcome = Outcome::kFailed;
  std::u16string page;  // about the patches, as the server has named it

 private:
  void OnInitDialog() override;
  void OnOK() override {}
  void OnCancel() override;
  void CheckPatchesThread();
  bool Share(PatchCheckContext* checker);
  void OnCheckDone();

  DWORD count_ = 0;
  std::mutex lock_;  // of the two below
  PatchCheckContext* checker_ = nullptr;
  bool cancelled_ = false;
};

}  // namespace console
