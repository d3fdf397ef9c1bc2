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

// What root does in an installation that belongs to another account is done as that account from now on: whoever has it
// chooses what lies there, such as links and databases. The right to listen on any port stays. Throws if that fails.
PLATFORM_API void ActAsOwner();

// The path of what ActAsOwner would keep from this process, a file that only root can read: a copy in memory.
PLATFORM_API std::string KeptReadable(const std::string& file);

}  // namespace sys
