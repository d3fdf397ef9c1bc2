// Which addresses of a message an entry of the whitelist or the blacklist is for: those in the mail's header, those in
// its envelope, or both.
#pragma once

#include <array>

#include "platform/text/types.h"

namespace lists {

enum ListType : LONG { kMimeTo, kMimeFrom, kSmtpTo, kSmtpFrom, kAllTo, kAllFrom, kListTypes };

// All types for senders, or all for recipients.
constexpr std::array<LONG, 3> TypesOfSameRole(LONG type) {
  const LONG first = type & 1;
  return {first, first + kSmtpTo, first + kAllTo};
}

}  // namespace lists
