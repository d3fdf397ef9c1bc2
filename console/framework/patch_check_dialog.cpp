/*
 * Runs one check for patches on a worker thread while the window is open, then tells the outcome
 * and closes. Cancelling only asks the check to stop; the window stays until the worker has ended.
 * The worker and the cancel button meet in Share and OnCancel, which use the same lock, so a
 * request reaches either the running check or the flag that keeps it from starting.
 */
#include "console/framework/patch_check_dialog.h"

#include "console/common/settings.h"
#include "platform/system/error.h"
#include "platform/ui/host.h"
#include "update/patchcheck/patchcheck.h"

namespace console {
namespace {

constexpr int kCancelCheck = 1001;
constexpr int kCheckFailed = 481, kCheckInProgress = 482, kPatchesFound = 483;
constexpr DWORD kPageRoom = 10000;
constexpr HRESULT kEndedByLibrary = HRESULT(0x80004105);

CPatchCheckDlg::Outcome OutcomeOf(HRESULT result, DWORD count) {
  using enum CPatchCheckDlg::Outcome;
  if (SUCCEEDED(result)) return count ? kPatches : kNoPatch;
  // E_ABORT also stands for a cancel that came before the check began; see CheckPatchesThread.
  if (result == E_ABORT || result == kEndedByLibrary) return kCancelled;
  return result == APC_E_ALREADY_RUNNING ? kInProgress : kFailed;
}

}  // namespace

CPatchCheckDlg::CPatchCheckDlg() : Dialog(19285) {
  On(ui::Event::kClicked, {kCancelCheck}, [this] { OnCancel(); });
}

void CPatchCheckDlg::OnInitDialog() {
  // The exception is dropped: outcome starts as kFailed and stays so if the thread leaves early.
  StartWorker([this] { CheckPatchesThread(); }, [this](std::exception_ptr) { OnCheckDone(); });
}

void CPatchCheckDlg::OnCancel() {
  Button(kCancelCheck).Enable(false);
  const std::lock_guard lock(lock_);
  cancelled_ = true;
  if (checker_) PTCHCHK_CancelRequest(checker_);
}

void CPatchCheckDlg::CheckPatchesThread() {
  PatchCheckContext* checker = nullptr;
  HRESULT result = PTCHCHK_Init(&checker, g_consoleSettings.m_moduleFolder.c_str());
  if (FAILED(result)) return g_consoleSettings.Log(kError, u"PTCHCHK_Init failed (0x%X)", result);

  char16_t address[kPageRoom] = {};
  result = Share(checker) ? PTCHCHK_CheckPatches(checker, &count_, address, kPageRoom) : E_ABORT;
  // Has to precede PTCHCHK_Deinit, or a late cancel would go to a context that is gone.
  Share(nullptr);
  PTCHCHK_Deinit(checker);
  if (FAILED(result)) g_consoleSettings.Log(kError, u"PTCHCHK_CheckPatches (0x%X)", result);
  outcome = OutcomeOf(result, count_);
  page = address;
}

// What a cancel request goes to from now on. False when one has come already.
bool CPatchCheckDlg::Share(PatchCheckContext* checker) {
  const std::lock_guard lock(lock_);
  checker_ = checker;
  return !cancelled_;
}

void CPatchCheckDlg::OnCheckDone() {
  if (outcome == Outcome::kPatches) ui::Inform(kPatchesFound, count_);
  if (outcome == Outcome::kFailed) ui::ShowError(kCheckFailed);
  if (outcome == Outcome::kInProgress) ui::Inform(kCheckInProgress);
  EndDialog(0);
}

}  // namespace console
