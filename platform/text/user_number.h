// Numbers as people of the installation's locale write them.
#pragma once

#include <string>

#include "platform/text/types.h"

namespace text {

// "1,234.57": the text of "%.3f", rounded once more to two decimals, halves up.
PLATFORM_API std::u16string FormatNumberForUser(double number);

}  // namespace text
