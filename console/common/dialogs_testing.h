// For the tests and the benchmark of the shared dialogs: a person at the console.
#pragma once

#include "platform/testing/installation.h"
#include "platform/ui/testing/scripted_host.h"
#include "platform/ui/user.h"

namespace console {

class Desk {
 public:
  Desk() { ui::SetDefaultResources(&ui::Resources::Of("cfgconsoleres.dll")); }

  // The next dialog has this id, and gets this text into one field and then OK.
  void ExpectEntry(int dialog_id, int edit, std::u16string text) {
    host.ExpectDialog(dialog_id, [=](ui::Dialog& dialog) {
      ui::user::Type(dialog.Edit(edit), text);
      ui::user::Click(dialog.Button(ui::kOk));
    });
  }

  testing_support::TestInstallation installation;
  ui::ScriptedHost host;
};

// Any dialog with a list can stand in for a page with keywords.
constexpr int kWindowWithList = 4029, kItsList = 4051;

}  // namespace console
