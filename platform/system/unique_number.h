// Numbers for names that must differ within the process, and most likely from those of the processes before it. The
// counter lives here because several deliverables of one process carry a copy of the library that makes such names.
#pragma once

#include "platform/text/types.h"

namespace sys {

PLATFORM_API DWORD NextUniqueNumber();

}  // namespace sys
