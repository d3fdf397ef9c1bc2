// Domains as people write them, for whatever shows one: bücher.example, which mail and DNS have as
// xn--bcher-kva.example.
#pragma once

#include <string>
#include <string_view>

#include "platform/text/types.h"

namespace text {

// In a text that has some, such as an address or a pattern. One that would pass for a name in plain Latin letters stays
// as it is: whoever reads a list must not take a Cyrillic раypal.example for the real one.
PLATFORM_API std::u16string WithReadableDomains(std::u16string_view text);

}  // namespace text
