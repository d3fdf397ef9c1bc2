// Reaching a server within a time that also covers the search for its address, which libldap would not limit.
#pragma once

#include <chrono>
#include <string>

namespace userlocator {

// A connected socket that never blocks, for the caller to close. Throws a std::runtime_error with the reason.
int ConnectWithin(std::chrono::milliseconds limit, const std::string& host, const std::string& port);

}  // namespace userlocator
