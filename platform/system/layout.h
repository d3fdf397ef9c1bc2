// Two ways in which an installation on a server differs from that of a build: its programs lie apart from its data, so
// that the service can't change them, and its files are shared by the accounts of a group.
#pragma once

#include <string>

#include "platform/text/types.h"

namespace sys {

// Where the programs and libraries lie: "programs" beside an installation folder named "data", else that folder itself.
PLATFORM_API std::string ProgramFolder();

// Where a program or a library lies that a setting names by its path. Whoever can write the data must not choose what
// others run, so where the programs have a folder of their own, it is the file of that name there.
PLATFORM_API std::string PlaceOfCode(const std::string& path);

// In an installation whose folder has the mode 2770, or 2771 to let an IMAP server pass, the group gets what the owner
// has, whatever the umask was.
PLATFORM_API DWORD ModeOfNewFile(DWORD mode);

}  // namespace sys
