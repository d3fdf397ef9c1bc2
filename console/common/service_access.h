// Files and folders to which the suite's services are to write. They often run under another account than this console,
// and as a system service only where its unit lets them.
#pragma once

#include <string>

namespace console {

// To the file, or else to its folder, which exists.
bool ServicesMayWrite(const std::string& path);

// Asks before a place is used that may be closed to them.
bool AgreesToPlace(const std::string& path);

}  // namespace console
