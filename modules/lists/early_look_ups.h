// The look-ups that the lists make for a mail, made already while it waits for its turn: the answers are remembered
// (platform/ado/look_up.h). They have connections of their own, lest the mail whose turn it is wait for them.
#pragma once

#include "modules/lists/auto_allow_database.h"

namespace lists {

// On any thread. A failure is an exception, and shows again in the mail's turn.
class EarlyLookUps {
 public:
  void AskFor(IPropertyBag* bag, const char16_t* table);  // the whitelist or the blacklist
  void AskForLearnt(IPropertyBag* bag);

 private:
  std::mutex lock_;  // guards what follows
  const framework::CModuleLogger silent_{"", "", false};
  std::optional<framework::OrvelQlDbConfig> configuration_;
  AutoAllowDatabase auto_allow_{silent_};
};

}  // namespace lists
