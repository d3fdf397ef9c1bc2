// Any text as XML. A character that XML forbids becomes a blank; all others are parsed as they were.
#pragma once

#include <string>
#include <string_view>

namespace xml {

// For the content of an element, or an attribute in double quotes.
std::u16string Escape(std::u16string_view text);

// A CDATA section; several where the text holds what would end one.
std::u16string CData(std::u16string_view text);

}  // namespace xml
