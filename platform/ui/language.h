// The order of texts in the installation's language, without regard to case.
#pragma once

#include <string>
#include <string_view>

#include "platform/text/types.h"

namespace ui {

PLATFORM_API std::string LanguageKey(std::u16string_view text);  // bytes that sort in that order

}  // namespace ui
