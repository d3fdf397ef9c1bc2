// The kinds of characters in a command mail. Letters and spaces are Unicode's: mail programs write no-break spaces and
// the quotes of their user's language.
#pragma once

#include <unicode/uchar.h>

#include <string_view>

namespace dirrobot {

inline bool IsLetterOrDigit(char16_t c) {
  return u_isalnum(c);
}
inline bool IsSpace(char16_t c) {
  return u_isUWhiteSpace(c);
}
constexpr bool IsQuote(char16_t c) {
  return std::u16string_view(u"\"“”„«»").find(c) != std::u16string_view::npos;
}
// What the names within an address are made of.
inline bool IsNameCharacter(char16_t c) {
  return IsLetterOrDigit(c) || c == u'.' || c == u'-' || c == u'_';
}

}  // namespace dirrobot
