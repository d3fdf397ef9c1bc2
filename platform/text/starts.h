// Whether a text starts with a word of a protocol, in which only A to Z have two forms.
#pragma once

#include "platform/text/compare.h"

namespace text {

inline bool StartsNoCaseAscii(std::string_view text, std::string_view start) {
  return EqualNoCaseAscii(text.substr(0, start.size()), start);
}
inline bool StartsNoCaseAscii(std::u16string_view text, std::u16string_view start) {
  return EqualNoCaseAscii(text.substr(0, start.size()), start);
}

}  // namespace text
