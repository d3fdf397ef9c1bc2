// The characters that have names in HTML, each of which stands for one or two.
#pragma once

#include <string_view>

namespace html {

// Empty for a name that nothing has.
std::u16string_view FindNamedCharacter(std::string_view name);
// Only among the names that need no semicolon.
std::u16string_view FindOldNamedCharacter(std::string_view name);

}  // namespace html
