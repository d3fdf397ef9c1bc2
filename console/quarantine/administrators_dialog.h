// The dialog with the users and groups that may administer the quarantine on its web site. OK stores them.
#pragma once

#include "platform/ui/dialog.h"
#include "platform/ui/list.h"

namespace console {

struct QuarantineAdminEntry {
  std::u16string account;  // as in corp.example.com\alee
  bool is_group;
  bool operator==(const QuarantineAdminEntry&) const = default;
};

class CQuarantineAccessControl final : public ui::Dialog {
 public:
  CQuarantineAccessControl();

 private:
  void OnInitDialog() override;
  void OnOK() override;
  bool HasWork() const override { return changed_; }
  void LoadSettings();
  void SaveSettings();
  void OnAdd();
  void OnRemove();

  ui::List<QuarantineAdminEntry> entries_;
  std::vector<QuarantineAdminEntry> stored_;  // when the dialog opened
  bool changed_ = false;
};

}  // namespace console
