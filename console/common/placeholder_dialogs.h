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
  std::optional<std::u16string> Pick() { return DoModal() == ui::kOk ? std::optional(result) : std::nullopt; }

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

// CPlaceholderDlg with these entries. Nothing when the person cancels.
std::optional<std::u16string> PickPlaceholder(std::vector<Placeholder> entries);
// Puts what was picked in place of the edit's selection, and lets the person type on behind it.
void InsertPlaceholder(ui::EditControl& edit, const std::optional<std::u16string>& picked);

}  // namespace console
