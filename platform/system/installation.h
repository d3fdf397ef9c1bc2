// The one installation folder that a process works in. It holds programs and libraries flat, registrykey.ini, the
// registry, config.mdb, log/, temp/ and run/.
#pragma once

#include <string>
#include <string_view>

#include "platform/text/types.h"

namespace sys {

// The folder that a test or QUILLON_HOME names, else that of the program file. No separator at its end.
PLATFORM_API std::string InstallationFolder();

// For tests: this process and its children work in `folder` from now on; with "" in that of the program file again.
PLATFORM_API void SetInstallationFolder(const std::string& folder);

PLATFORM_API std::string LogFolder();   // log/
PLATFORM_API std::string TempFolder();  // temp/, the system's temporary folder for the suite
PLATFORM_API std::string RunFolder();   // run/, with locks and sockets

// Path of a deliverable: the installation folder and the library's file name ("simplelog" or "simplelog.dll" gives
// .../simplelog.so).
PLATFORM_API std::string ModulePath(std::string_view library);

// Path of the running program as the installation knows it.
PLATFORM_API std::string ProgramPath();

constexpr char kRegistryKeyFile[] = "registrykey.ini";
constexpr char kConfigDatabase[] = "config.mdb";

}  // namespace sys
