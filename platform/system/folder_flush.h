// A file that was made, linked or renamed is on the disk for good once its folder is.
#pragma once

#include <string>

#include "platform/text/types.h"

namespace sys {

// All that was changed in the folder before the call is on the disk when it succeeds; otherwise it sets sys::LastError.
// Threads that have to wait at the same time share one flush.
PLATFORM_API bool FlushFolder(const std::string& folder);

}  // namespace sys
