// Domains and addresses with other letters than those of ASCII.
#pragma once

#include <algorithm>
#include <string>
#include <string_view>

#include "platform/text/types.h"

namespace text {

// As the name stands in mail and in DNS, where such a part of it begins with xn--. Any other name stays as it is.
PLATFORM_API std::u16string AsciiDomain(std::u16string_view name);

// The one form in which an address is stored and compared, however a client has typed it: an accent is part of its
// letter, a local part has quotes only when it needs them, and the domain is an AsciiDomain without a dot at its end.
PLATFORM_API std::u16string PlainAddress(std::u16string_view address);
PLATFORM_API std::string PlainAddress(std::string_view address);

inline bool IsAscii(std::string_view text) {
  return std::ranges::all_of(text, [](char c) { return BYTE(c) < 0x80; });
}

}  // namespace text
