/*
 * Carries bound values between members and edits: OnInitDialog() fills the edits, and OnOK()
 * stores them back once Accept() agrees. A handler for all reports keeps the two change flags.
 */
#include "console/common/entry_dialog.h"

#include "common/wildcards/wildcards.h"
#include "console/common/validation.h"
#include "platform/text/readable_domains.h"

namespace console {

EntryDialog::EntryDialog(int id) : Dialog(id) {
  OnEvery([this](const ui::Report& report) {
    // A click is a change unless the control is a plain button: a tick counts, OK does not.
    const bool is_tick = report.event == ui::Event::kClicked && Item(report.id).kind() != ui::Kind::kButton;
    modified_ |= is_tick || report.event == ui::Event::kChanged || report.event == ui::Event::kSelectionChanged;
    has_new_lines_ |= report.event == ui::Event::kChanged && Item(report.id).element().Has("lines");
  });
}

const std::u16string& EntryDialog::Trim(int edit) {
  Edit(edit).SetText(std::u16string(TrimBlanks(Edit(edit).text())));
  return Edit(edit).text();
}

const std::u16string& EntryDialog::TrimAddress(int edit) {
  Edit(edit).SetText(PlainEntry(TrimBlanks(Edit(edit).text())));
  return Edit(edit).text();
}

void EntryDialog::OnInitDialog() {
  for (const auto& [edit, member] : fields_)
    Edit(edit).SetText(Edit(edit).element().Has("password") ? *member : text::WithReadableDomains(*member));
  Prepare();
  // Last, because filling the edits above may itself have reported changes.
  modified_ = has_new_lines_ = false;
}

void EntryDialog::OnOK() {
  if (!Accept()) return;
  for (const auto& [edit, member] : fields_) *member = Edit(edit).text();
  EndDialog(ui::kOk);
}

void EntryDialog::OnCancel() {
  Dialog::OnCancel();
  // The base may leave the dialog open, and then the changes still stand.
  if (!is_open()) modified_ = false;
}

}  // namespace console
