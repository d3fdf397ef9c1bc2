// Reaching a process that does not answer any more, by the socket on which it listens.
#pragma once

#include <string>

namespace sys {

// `type` is that of the socket. False when nobody listens there, or this account may not signal the process. It never
// waits; the signal 0 only asks.
bool SignalListener(const std::string& path, int type, int signal);

}  // namespace sys
