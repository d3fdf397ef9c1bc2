// The check itself: whether too many of a mail's local recipients are unknown.
#pragma once

#include <string>
#include <vector>

#include "common/log/component_log.h"
#include "outside/userlocator/userlocator.h"
#include "platform/text/address.h"

namespace recipcheck {

using Recipients = std::vector<text::Address>;

struct Verdict {
  bool is_spam = false;
  std::u16string recipient;  // the one that decided
};

struct CRecipientCheckCore {
  const logging::ComponentLog& log;
  IUserLookups& lookups;
  LONG threshold;  // so many unknown recipients make a mail spam; so does one without a known recipient
  bool is_test;    // all are looked up, and one whose look-up fails is unknown
  bool has_known;  // the mail has also recipients that need no look-up

  // A look-up that fails is raised as a _com_error.
  Verdict CheckRecipients(const Recipients& recipients) const;
};

}  // namespace recipcheck
