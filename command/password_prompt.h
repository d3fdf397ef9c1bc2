// How a command gets a password, which must not stand among its arguments.
#pragma once

#include <optional>
#include <string>

// A line of the standard input; nothing when it has none. A terminal is asked for it and does not show it.
std::optional<std::string> ReadPassword();
