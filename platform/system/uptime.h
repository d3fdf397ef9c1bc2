// The tick count of platform/system/clock.h in 64 bits, for deadlines.
#pragma once

#include "platform/text/types.h"

namespace sys {

PLATFORM_API ULONGLONG Uptime();  // milliseconds

}  // namespace sys
