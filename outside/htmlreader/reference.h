// Reads a character reference: "&eacute;", "&#233;" or "&#xE9;", also without the semicolon where browsers accept that.
#pragma once

#include <string>
#include <string_view>

namespace html {

// In an address, "&copy=1" is a parameter and no sign.
enum class Place { kText, kAddress };

// Takes it from the front of a text that begins behind the "&". What is no reference stays there, and gives "&".
std::u16string TakeReference(std::u16string_view& rest, Place place);

// The text with what its references stand for; in the buffer, if it has some.
std::u16string_view WithoutReferences(std::u16string_view text, Place place, std::u16string* buffer);

}  // namespace html
