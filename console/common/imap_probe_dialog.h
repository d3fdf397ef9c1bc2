// Tries a connection to an IMAP server, shows the steps, and ends in one message about how it went. The caller sets the
// members and calls DoModal, which always gives OK.
#pragma once

#include "outside/imapprobe/imapprobe.h"
#include "platform/ui/dialog.h"

namespace console {

class CImapProbeDlg final : public ui::Dialog, private CImapProbe {
 public:
  CImapProbeDlg() : Dialog(19284) {}

  std::u16string server, user, password;
  int port = 0;
  bool use_ssl = false;
  bool tells_success = true;

  bool has_passed() const { return has_passed_ && !is_cancelled_; }

 private:
  void OnInitDialog() override;
  void OnCancel() override;
  void ShowStep(const std::u16string& text);
  void ShowResult();

  // On the worker.
  void Test();
  int OnStart(void*) override;
  int OnStatus(void*, int step, const char*, const char*) override;
  int OnLastStep(void*) override;

  int last_step_ = 0;
  bool is_cancelled_ = false;
  bool has_passed_ = false;  // read when the worker has ended
};

}  // namespace console
