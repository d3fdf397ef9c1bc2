// The kinds of characters in a command mail. Letters and spaces are Unicode's: mail programs write no-break spaces and
// curly quotes.
#pragma once

#include <unicode/uchar.h>

namespace dirrobot {

inline bool IsLetterOrDigit(char16_t c) {
  return u_isalnum(c);
}
inline bool IsSpace(char16_t c) {
  return u_isUWhiteSpace(c);
}
constexpr bool IsQuote(char16_t c) {
  return c == u'"' || c == u'\u201C' || c == u'\u201D';
}
// What the names within an address are made of.
inline bool IsNameCharacter(char16_t c) {
  return IsLetterOrDigit(c) || c == u'.' || c == u'-' || c == u'_';
}

}  // namespace dirrobot
