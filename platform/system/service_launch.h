// Running a program that others wait for: a service, or a server of classes. It inherits a socket, on which it sends
// one error number when it has started: 0 for success.
#pragma once

#include <sys/types.h>

#include <string>
#include <vector>

#include "platform/system/local_socket.h"
#include "platform/text/types.h"

namespace sys {

// Blanks separate arguments, except between double quotes. No shell sees the text.
std::vector<std::string> SplitCommandLine(const std::string& text);

// Waits for the number; 1053 when there is none in time, and such a program is ended. The command line is the path of a
// program, which may be quoted, and its arguments.
PLATFORM_API DWORD LaunchService(const std::string& command_line);

// Whether it is the one that this process has launched last for some command line, or a descendant of that.
PLATFORM_API bool WasLaunchedHere(pid_t process);

// The program's side: takes the socket, if there is one, so that the program's children don't get it.
class Starter {
 public:
  Starter();
  void Tell(DWORD error);  // only the first counts

 private:
  Socket socket_;
};

}  // namespace sys
