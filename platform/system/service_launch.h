// Running a service's program. It inherits a socket, on which its ServiceHost sends one error number: 0 with the first
// report.
#pragma once

#include <string>

#include "platform/text/types.h"

namespace sys {

// Names the socket's descriptor to the program.
constexpr char kStartVariable[] = "QUILLON_SERVICE_START";

// Waits for the number; 1053 when there is none in time. The command line is the path of a program, which may be
// quoted, and its arguments.
DWORD LaunchService(const std::string& command_line);

}  // namespace sys
