// The colours that have a name in style sheets.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace html {

std::optional<std::uint32_t> NamedColor(std::u16string_view name);  // red, green and blue

}  // namespace html
