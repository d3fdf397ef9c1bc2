// For tests: what a person does on the pages of greylisting, the block lists, SPF and the recipient check.
#pragma once

#include "console/testing/console_driver.h"

namespace console {

// Clicks the button, types into a field of the dialog that it opens, clicks a choice there if one is named, and OK.
inline void EnterThrough(ui::ScriptedHost& host, ui::ButtonControl& button, int dialog_id, int edit,
                         std::u16string text, int choice = 0) {
  host.ExpectDialog(dialog_id, [=](ui::Dialog& dialog) {
    ui::user::Type(dialog.Edit(edit), text);
    if (choice) ui::user::Click(dialog.Button(choice));
    ui::user::Click(dialog.Button(ui::kOk));
  });
  ui::user::Click(button);
}

}  // namespace console
