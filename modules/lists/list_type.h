// Which addresses of a message an entry of the whitelist or the blacklist is for: those in the mail's header, those in
// its envelope, or both.
#pragma once

#include "platform/text/types.h"

namespace lists {

enum ListType : LONG { kMimeTo, kMimeFrom, kSmtpTo, kSmtpFrom, kAllTo, kAllFrom, kListTypes };

}  // namespace lists
