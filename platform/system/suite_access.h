// What the suite's services may do with a place outside the installation. They may run under another account than this
// process: that of the installation, or one of its group. A unit of systemd that denies it more can't be asked.
#pragma once

#include <string>

#include "platform/text/types.h"

namespace sys {

// Whether they have the rights R_OK, W_OK and X_OK at the file or folder itself.
PLATFORM_API bool SuiteMay(DWORD rights, const std::string& path);
// Whether they may pass through all folders that lead to this one, which has to exist.
PLATFORM_API bool SuiteCanReach(const std::string& folder);
// Where a group shares the installation, what one of its members creates there has to open for the others.
PLATFORM_API bool SharesNewFiles(const std::string& folder);

}  // namespace sys
