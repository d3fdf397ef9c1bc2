// Comparing text without regard to case, the same way behind the code, the registry, INI files and SQL.
#pragma once

#include <concepts>
#include <string>
#include <string_view>

#include "platform/text/types.h"

namespace text {

// Folds each code point by Unicode's simple folding and compares by code point: below, equal to or above 0.
PLATFORM_API int CompareNoCase(std::u16string_view a, std::u16string_view b);
PLATFORM_API int CompareNoCase(std::string_view a, std::string_view b);  // 8-bit text is read as ANSI text
inline bool EqualNoCase(std::u16string_view a, std::u16string_view b) {
  return CompareNoCase(a, b) == 0;
}
inline bool EqualNoCase(std::string_view a, std::string_view b) {
  return CompareNoCase(a, b) == 0;
}

// The same text for all texts that CompareNoCase calls equal: a key to look them up by.
PLATFORM_API std::u16string FoldCase(std::u16string_view text);

// For containers with names as keys.
struct LessNoCase {
  using is_transparent = void;
  bool operator()(std::u16string_view a, std::u16string_view b) const { return CompareNoCase(a, b) < 0; }
  bool operator()(std::string_view a, std::string_view b) const { return CompareNoCase(a, b) < 0; }
};

// Position in the text as it stands, or npos.
PLATFORM_API size_t FindNoCase(std::u16string_view text, std::u16string_view part, size_t from = 0);
PLATFORM_API size_t FindNoCase(std::string_view text, std::string_view part, size_t from = 0);

// 8-bit text is changed as ANSI text, never byte by byte.
PLATFORM_API std::u16string ToLower(std::u16string_view text);
PLATFORM_API std::u16string ToUpper(std::u16string_view text);
PLATFORM_API std::string ToLower(std::string_view ansi);
PLATFORM_API std::string ToUpper(std::string_view ansi);

// Names of protocols and headers: only A to Z have two forms.
template <std::integral Char>
constexpr Char ToLowerAscii(Char c) {
  return c >= 'A' && c <= 'Z' ? Char(c + ('a' - 'A')) : c;
}
PLATFORM_API std::string ToLowerAscii(std::string_view text);
PLATFORM_API std::u16string ToLowerAscii(std::u16string_view text);
PLATFORM_API bool EqualNoCaseAscii(std::string_view a, std::string_view b);
PLATFORM_API bool EqualNoCaseAscii(std::u16string_view a, std::u16string_view b);

// White space, digits and letters are those of ASCII; bytes from 0x80 on are none of them.
template <class Char>
constexpr bool IsSpace(Char c) {
  return c == ' ' || (c >= '\t' && c <= '\r');
}
template <class Char>
constexpr bool IsDigit(Char c) {
  return c >= '0' && c <= '9';
}
template <class Char>
constexpr bool IsLetter(Char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}

// The text without leading and trailing white space.
template <class Char>
constexpr std::basic_string_view<Char> Trim(std::basic_string_view<Char> text) {
  while (!text.empty() && IsSpace(text.front())) text.remove_prefix(1);
  while (!text.empty() && IsSpace(text.back())) text.remove_suffix(1);
  return text;
}
inline std::string_view Trim(const std::string& text) {
  return Trim(std::string_view(text));
}
inline std::u16string_view Trim(const std::u16string& text) {
  return Trim(std::u16string_view(text));
}

}  // namespace text
