// The socket on which the web server listens.
#pragma once

#include <string>

#include "platform/text/types.h"

namespace publisher {

// What the service ends with when its settings are incomplete or make no sense.
constexpr DWORD kBadConfiguration = 1610;

// `address` is "192.0.2.1:8025", "[::]:8025" or "name:8025". Gives the descriptor, or -1 and sets sys::LastError.
int Listen(const std::string& address);

}  // namespace publisher
