// Names of domains with other letters than those of ASCII.
#pragma once

#include <string>
#include <string_view>

#include "platform/text/types.h"

namespace text {

// As the name stands in mail and in DNS, where such a part of it begins with xn--. Any other name stays as it is.
PLATFORM_API std::u16string AsciiDomain(std::u16string_view name);

}  // namespace text
