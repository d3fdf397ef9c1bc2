// Two ways in which an installation on a server differs from that of a build: its programs lie apart from its data, so
// that the service can't change them, and its files are shared by the accounts of a group.
#pragma once

#include <string>

#include "platform/text/types.h"

namespace sys {

// Where the programs and libraries lie: "programs" beside an installation folder named "data", else that folder itself.
PLATFORM_API std::string ProgramFolder();

// In an installation whose folder has the mode 2770, or 2771 to let an IMAP server pass, the group gets what the owner
// has, whatever the umask was.
PLATFORM_API DWORD ModeOfNewFile(DWORD mode);

}  // namespace sys
