// For the tests and the benchmark of the shared dialogs: a person at the console.
#pragma once

#include "platform/testing/installation.h"
#include "platform/ui/testing/scripted_host.h"
#include "platform/ui/user.h"

namespace console {

class Desk {
 public:
  Desk() { ui::SetDefaultResources(&ui::Resources::Of("cfgconsoleres.dll")); }

  testing_support::TestInstallation installation;
  ui::ScriptedHost host;
};

// Any dialog with a list can stand in for a page with keywords.
constexpr int kWindowWithList = 4029, kItsList = 4051;

}  // namespace console
