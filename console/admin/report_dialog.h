// The dialog in front of ./quillon report. It stays open for further reports.
#pragma once

#include "console/common/run_program.h"
#include "platform/ui/dialog.h"

namespace console {

class ReportDialog final : public ui::Dialog {
 public:
  ReportDialog();

 private:
  void OnInitDialog() override;
  void OnOK() override;
  void OnCancel() override;

  bool Validate();
  std::vector<std::string> Arguments() const;
  std::string Extension() const;
  void Browse();
  void FollowFormat();
  void ShowWorking(bool working);
  void Ended(std::exception_ptr fault);

  std::atomic<bool> cancelled_ = false;
  ProgramEnd end_ = {};
};

}  // namespace console
