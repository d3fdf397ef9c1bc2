// Finding a process by the socket on which it listens, also one that does not answer any more.
#pragma once

#include <sys/types.h>

#include <optional>
#include <string>

namespace sys {

// `type` is that of the socket. Nothing when nobody listens there, and 0 for a process in another container. It never
// waits.
std::optional<pid_t> ListenerAt(const std::string& path, int type);

// False when nobody listens there, or this account may not signal the process. The signal 0 only asks.
bool SignalListener(const std::string& path, int type, int signal);

}  // namespace sys
