/*
 * Runs a blocking IMAP test on a worker and shows its progress in a dialog. OnInitDialog starts
 * the worker; the callbacks of the test arrive there and hand what is to be shown to the UI
 * through Loop::Send. Cancel only asks the test to stop: the dialog stays until the worker has
 * ended, and then the result is shown and the dialog closed.
 */
#include "console/common/imap_probe_dialog.h"

#include "console/common/settings.h"
#include "platform/system/clock.h"
#include "platform/text/convert.h"
#include "platform/ui/host.h"
#include "platform/ui/loop.h"

namespace console {
namespace {

enum Field { kBar = 1008, kStatus = 1015 };
enum Message { kCancelled = 31, kPassed = 32, kFailed = 33, kStarting = 42, kFinished = 43 };

// Each may name the server.
struct StepTexts {
  int step, running, failed;
};
constexpr StepTexts kSteps[] = {
    {imapprobe::kResolving, 7, 34},         {imapprobe::kConnecting, 6, 34}, {imapprobe::kStartingTls, 24, 35},
    {imapprobe::kGreeting, 25, 36},         {imapprobe::kLoggingIn, 26, 37}, {imapprobe::kAskingCapabilities, 27, 38},
    {imapprobe::kAskingNamespaces, 28, 39}, {imapprobe::kListing, 29, 40},   {imapprobe::kLoggingOut, 30, 41}};

constexpr DWORD kTimeToRead = 1000;  // milliseconds; without them a quick test is over before its window is seen

std::u16string TextOfStep(int step, int StepTexts::*which, const std::u16string& server) {
  // A step that is not in the table gives an empty text, so the end iterator is never read.
  const auto texts = std::ranges::find(kSteps, step, &StepTexts::step);
  return texts == std::end(kSteps) ? u"" : ui::Text(texts->*which, server);
}

}  // namespace

void CImapProbeDlg::OnInitDialog() {
  last_step_ = 0;
  has_passed_ = false;
  SetCookie(this);
  StartWorker([this] { Test(); },
              [this](std::exception_ptr fault) {
                // A fault skips the result, but the dialog is closed before the fault is thrown
                // on.
                if (!fault) ShowResult();
                EndDialog(ui::kOk);
                if (fault) std::rethrow_exception(fault);
              });
}

void CImapProbeDlg::OnCancel() {
  Item(ui::kCancel).Enable(false);
  is_cancelled_ = true;
  CancelTest();
}

void CImapProbeDlg::ShowStep(const std::u16string& text) {
  Label(kStatus).SetText(text);
  // Each text moves the bar by a tenth of its range: the starting text and the nine steps of
  // kSteps fill it when each comes once.
  Progress(kBar).SetPosition(Progress(kBar).position() + Progress(kBar).highest() / 10);
}

void CImapProbeDlg::ShowResult() {
  // Asked first, because a test may still pass after Cancel was pressed.
  if (is_cancelled_) return ui::Inform(kCancelled);
  if (has_passed_) return tells_success ? ui::Inform(kPassed) : void();
  ui::ShowError(kFailed, TextOfStep(last_step_, &StepTexts::failed, server), text::FromAnsi(GetLastError()));
}

void CImapProbeDlg::Test() {
  SetProductFolder(g_consoleSettings.m_moduleFolder);
  has_passed_ = StartTest(text::ToAnsi(server), text::ToAnsi(user), text::ToAnsi(password), port, use_ssl) >= 0;
}

int CImapProbeDlg::OnStart(void*) {
  ui::Loop::Send([this] { ShowStep(ui::Text(kStarting)); });
  sys::Sleep(kTimeToRead);  // on the worker, so that Cancel is heard meanwhile
  return 0;
}

int CImapProbeDlg::OnStatus(void*, int step, const char*, const char*) {
  ui::Loop::Send([this, step] {
    // Set inside the sent call, not on the worker, because ShowResult reads it on the UI side.
    last_step_ = step;
    ShowStep(TextOfStep(step, &StepTexts::running, server));
  });
  return 0;
}

int CImapProbeDlg::OnLastStep(void*) {
  ui::Loop::Send([this] {
    Progress(kBar).SetPosition(Progress(kBar).highest());
    ShowStep(ui::Text(kFinished));
  });
  return 0;
}

}  // namespace console
