// The characters of addresses: whether all are ASCII, and which may stand outside of quotes.
#pragma once

#include <unicode/uchar.h>

#include <algorithm>
#include <string_view>

namespace text {

inline bool IsAscii(std::u16string_view text) {
  return std::ranges::all_of(text, [](char16_t c) { return c < 0x80; });
}

// Beyond ASCII letters, digits and accents. Those that take two units, such as 𝗕, stand in no honest address.
inline bool IsVisible(char16_t c) {
  if (c < 0x80) return c > u' ' && c < 0x7F;
  return U_GET_GC_MASK(c) & (U_GC_L_MASK | U_GC_M_MASK | U_GC_ND_MASK);
}

inline bool IsAtomCharacter(char16_t c) {
  constexpr std::u16string_view kNotInAtoms = u"()<>[]:;@\\,.\"";
  return IsVisible(c) && kNotInAtoms.find(c) == kNotInAtoms.npos;
}

inline bool NeedsQuotes(std::u16string_view local) {
  const bool are_dots_inside = !local.starts_with(u'.') && !local.ends_with(u'.') && local.find(u"..") == local.npos;
  const auto is_plain = [](char16_t c) { return c == u'.' || IsAtomCharacter(c); };
  return local.empty() || !are_dots_inside || !std::ranges::all_of(local, is_plain);
}

}  // namespace text
