// Identifiers of classes and interfaces, and new unique ones.
#pragma once

#include <compare>
#include <optional>
#include <string>
#include <string_view>

#include "platform/text/types.h"

struct GUID {
  DWORD data1 = 0;
  WORD data2 = 0;
  WORD data3 = 0;
  BYTE data4[8] = {};

  constexpr bool operator==(const GUID&) const = default;
  constexpr auto operator<=>(const GUID&) const = default;
};
using IID = GUID;
using CLSID = GUID;

namespace sys {

// From the 36 characters between the braces, with or without the braces; nothing when malformed.
template <class Char>
constexpr std::optional<GUID> ParseGuid(std::basic_string_view<Char> text) {
  if (text.size() == 38 && text.front() == '{' && text.back() == '}') text = text.substr(1, 36);
  if (text.size() != 36) return std::nullopt;
  BYTE bytes[16] = {};
  size_t digits = 0;
  for (size_t i = 0; i < text.size(); ++i) {
    const Char c = text[i];
    if (i == 8 || i == 13 || i == 18 || i == 23) {
      if (c != '-') return std::nullopt;
      continue;
    }
    int digit = 0;
    if (c >= '0' && c <= '9')
      digit = c - '0';
    else if (c >= 'A' && c <= 'F')
      digit = c - 'A' + 10;
    else if (c >= 'a' && c <= 'f')
      digit = c - 'a' + 10;
    else
      return std::nullopt;
    bytes[digits / 2] = BYTE(bytes[digits / 2] << 4 | digit);
    ++digits;
  }
  GUID guid;
  guid.data1 = DWORD(bytes[0]) << 24 | DWORD(bytes[1]) << 16 | DWORD(bytes[2]) << 8 | bytes[3];
  guid.data2 = WORD(bytes[4] << 8 | bytes[5]);
  guid.data3 = WORD(bytes[6] << 8 | bytes[7]);
  for (int i = 0; i < 8; ++i) guid.data4[i] = bytes[8 + i];
  return guid;
}

// A constant: sys::Guid("{0000000C-0000-0000-C000-000000000046}"). A malformed one does not compile.
consteval GUID Guid(std::string_view text) {
  return ParseGuid(text).value();
}

PLATFORM_API GUID NewGuid();

// 38 characters: braces and upper-case digits.
PLATFORM_API std::u16string GuidText(const GUID& guid);

}  // namespace sys
