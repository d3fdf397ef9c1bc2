// A disk keeps what was written to it, flushed or not, until the machine stops or the disk is taken away.
#pragma once

#include <string>

#include "platform/text/types.h"

namespace sys {

// Another number each time that the folder's disk was mounted, and after each start of the machine. 0 where that is not
// known: for all file systems but ext4 and XFS.
PLATFORM_API DWORD MountNumber(const std::string& folder);

}  // namespace sys
