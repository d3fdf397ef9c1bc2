// Text files to which several processes append.
#pragma once

#include <string>
#include <string_view>

#include "platform/text/types.h"

namespace sys {

// Appends whole lines, or nothing when it fails; the file is made when it is missing. One that would grow beyond the
// limit becomes X.bak, in place of an earlier one, and a new one begins. 0 means no limit.
PLATFORM_API bool AppendLines(const std::string& path, std::string_view lines, ULONGLONG size_limit = 0);

}  // namespace sys
