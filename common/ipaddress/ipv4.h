// An IPv4 address by its value, in whichever way it is written.
#pragma once

#include <array>
#include <optional>
#include <string_view>

#include "platform/text/types.h"

using IPv4Bytes = std::array<BYTE, 4>;

// Of 192.0.2.7, 192.000.002.007 and ::ffff:192.0.2.7. Nothing for any other address, and with a part above 255.
std::optional<IPv4Bytes> ReadIPv4(std::string_view text);
