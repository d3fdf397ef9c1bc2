// The base of the small dialogs that ask for a few values. Their results are public members, which a caller may preset:
//
//   CEmailEntryDlg dialog;
//   if (dialog.DoModal() == ui::kOk) Add(dialog.address);
#pragma once

#include "platform/ui/dialog.h"

namespace console {

class EntryDialog : public ui::Dialog {
 public:
  // Whether the person has changed anything. False after Cancel, which leaves all members as they were.
  bool IsModified() const { return modified_; }

 protected:
  explicit EntryDialog(int id);

  // The edit shows the member when the dialog opens, and is stored in it when OK is accepted.
  void Bind(int edit, std::u16string& member) { fields_.emplace_back(edit, &member); }
  // Takes the white space off both ends of the edit's text.
  const std::u16string& Trim(int edit);
  // The same of an address or a pattern of addresses, which then stands there as mail has it.
  const std::u16string& TrimAddress(int edit);

  // Sets up what is not bound. It counts as no change.
  virtual void Prepare() {}
  // Judges the controls, and stores what is not bound. False keeps the dialog open: see Refuse.
  virtual bool Accept() = 0;

  void OnOK() override;

 private:
  void OnInitDialog() final;
  void OnCancel() final;
  bool HasWork() const final { return has_new_lines_; }  // a text of several lines

  std::vector<std::pair<int, std::u16string*>> fields_;
  bool modified_ = false, has_new_lines_ = false;
};

}  // namespace console
