// Two ways to keep characters from meaning something where a text is put: as %XX, or by doubling them.
#pragma once

#include <string>
#include <string_view>

#include "platform/text/compare.h"

namespace text {

// Each byte that `is_plain` refuses becomes %XX, in capitals.
template <class IsPlain>
std::string PercentEncodedUnless(std::string_view bytes, IsPlain is_plain) {
  constexpr char kDigits[] = "0123456789ABCDEF";
  std::string encoded;
  for (const unsigned char byte : bytes) {
    if (is_plain(byte)) {
      encoded += char(byte);
    } else {
      encoded.append({'%', kDigits[byte >> 4], kDigits[byte & 15]});
    }
  }
  return encoded;
}

// Only A to Z in either case, digits and `plain_signs` stay.
inline std::string PercentEncoded(std::string_view bytes, std::string_view plain_signs) {
  return PercentEncodedUnless(
      bytes, [&](char c) { return IsLetter(c) || IsDigit(c) || plain_signs.find(c) != plain_signs.npos; });
}

// With each of `signs` twice.
template <class Char>
std::basic_string<Char> Doubled(std::type_identity_t<std::basic_string_view<Char>> text, const Char* signs) {
  const std::basic_string_view<Char> twice = signs;
  std::basic_string<Char> doubled;
  for (const Char c : text) doubled.append(twice.find(c) == twice.npos ? 1 : 2, c);
  return doubled;
}

}  // namespace text
