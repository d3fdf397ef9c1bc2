// The text that a scan is given, in each of its forms, as blocks of UTF-16.
#pragma once

#include <functional>
#include <string_view>

#include "platform/com/variant.h"

namespace lexmatch {

using BlockTaker = std::function<void(std::u16string_view)>;

// Raises E_INVALIDARG for an unknown content code or a value that doesn't suit it, and what the stream fails with.
void ReadText(LONG content, const VARIANT& text, const BlockTaker& take);

}  // namespace lexmatch
