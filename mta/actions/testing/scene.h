// An installation in which a filter has a verdict on every mail, and the administrator has chosen what then happens.
#pragma once

#include "mta/testing/engine.h"

namespace mta_testing {

class ActionScene : public EngineInstallation {
 public:
  // Saved mails go into the folder "saved", mailbox folders are named "Spam\Old", and all CSV files lie in "saved",
  // too.
  ActionScene();

  void Configure(std::u16string_view statement) const;  // on config.mdb
  void ChooseActions(DWORD actions) const;              // for the filter

  // It reports a hit as most modules do: the chain ends, and the verdict stands among the message's properties.
  static TestModule Filter();
};

}  // namespace mta_testing
