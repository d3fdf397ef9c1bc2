// The characters that have names: all of HTML 4, and those that HTML 5 added for ASCII and for white space.
#pragma once

#include <optional>
#include <string_view>

namespace html {

std::optional<char16_t> FindNamedCharacter(std::string_view name);
// Only among the names of HTML 3.2.
std::optional<char16_t> FindOldNamedCharacter(std::string_view name);

}  // namespace html
