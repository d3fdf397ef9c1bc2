// The dialogs that offer the placeholders of disclaimers, footers and auto-replies.
#pragma once

#include "platform/ui/dialog.h"
#include "platform/ui/list.h"

namespace console {

struct Placeholder {
  std::u16string label, text;
};

// The date, and the names and addresses of sender and recipient, as disclaimers know them.
std::vector<Placeholder> MessageFields();

class PlaceholderPicker : public ui::Dialog {
 public:
  std::u16string result;  // after OK, with its brackets

 protected:
  explicit PlaceholderPicker(int id);
  void Offer(std::vector<Placeholder> placeholders);

 private:
  void OnOK() override;

  ui::List<Placeholder> list_;
};

class CPlaceholderDlg final : public PlaceholderPicker {
 public:
  CPlaceholderDlg() : PlaceholderPicker(155) {}

  std::vector<Placeholder> entries;  // without any, those of auto-replies

 private:
  void OnInitDialog() override;
};

// The fields of the message, and those of its sender in the directory.
class CFieldPickerDlg final : public PlaceholderPicker {
 public:
  CFieldPickerDlg();

 private:
  void OnInitDialog() override;
};

}  // namespace console
