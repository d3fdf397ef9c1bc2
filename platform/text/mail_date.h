// The date of a mail's header.
#pragma once

#include <string>

#include "platform/text/date.h"

namespace text {

PLATFORM_API std::string MailDate(FileTime utc);  // "Sat, 26 Dec 2026 09:05:00 +0100"

}  // namespace text
