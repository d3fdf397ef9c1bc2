// The dialog in which an HTML text is written: its source beside a preview. What is typed is given back as it is.
//
//   CHtmlEditorDlg editor([] { return PickPlaceholder(MessageFields()); });
//   editor.html = stored;
//   if (editor.DoModal() == ui::kOk) stored = editor.html;
#pragma once

#include "console/common/entry_dialog.h"
#include "console/common/placeholder_dialogs.h"
#include "console/common/small_controls.h"

namespace console {

class CHtmlEditorDlg final : public EntryDialog {
 public:
  explicit CHtmlEditorDlg(std::function<std::optional<std::u16string>()> pick_placeholder);

  std::u16string html;

 private:
  bool Accept() override { return true; }

  CWebEditCtrl preview_;
};

}  // namespace console
