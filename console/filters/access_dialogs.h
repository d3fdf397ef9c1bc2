// The ways to the training folders. Each is a part of the page, which shows one of them: the controls below `id`.
#pragma once

#include "console/filters/process_now.h"
#include "console/framework/columns.h"
#include "platform/ui/dialog.h"

namespace console {

class CPFBaseDlg {
 public:
  virtual ~CPFBaseDlg() = default;

  ui::Control& controls() const { return page_.Item(id_); }

  // These two fail by an exception.
  void LoadSettings();
  void SaveSettings();
  void Follow();                    // shows what others have stored
  virtual bool ValidateSettings();  // says why it refuses
  virtual void ScanNow() = 0;

 protected:
  // The columns are those of the table's row 1. Without any, nothing is stored.
  CPFBaseDlg(ui::Dialog& page, int id, std::u16string_view table = {}, std::vector<Column> columns = {});

  ui::Dialog& page_;

 private:
  const int id_;
  const bool is_stored_;
  BoundRow row_;
};

// The folders of this installation.
class CPFMAPIDlg final : public CPFBaseDlg {
 public:
  explicit CPFMAPIDlg(ui::Dialog& page) : CPFBaseDlg(page, 1151) {}

  void ShowFolder();
  void ScanNow() override { RequestProcessNow(); }
};

class CPFIMAPDlg final : public CPFBaseDlg {
 public:
  explicit CPFIMAPDlg(ui::Dialog& page);

  bool ValidateSettings() override;
  void ScanNow() override;

 private:
  void FollowTls();
  ImapSettings Shown() const;
  bool Test(bool tells_success) const;
};

// WebDAV and Web Services, which only another program would read. Address, user and password have consecutive ids.
class CPFWebDlg final : public CPFBaseDlg {
 public:
  CPFWebDlg(ui::Dialog& page, int id, std::u16string_view table, int address);

  void ScanNow() override;
};

}  // namespace console
