// Base64 from outside, as lenient readers take it.
#pragma once

#include <string>
#include <string_view>

#include "platform/text/types.h"

namespace text {

// What is not of the alphabet is skipped, and a line break begins a new group.
inline std::string FromBase64(std::string_view text) {
  constexpr std::string_view kAlphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
  std::string bytes;
  DWORD bits = 0;
  int bit_count = 0;
  for (const char c : text) {
    if (c == '\r' || c == '\n') bit_count = 0;
    const size_t value = kAlphabet.find(c);
    if (value == kAlphabet.npos) continue;
    bits = bits << 6 | DWORD(value);
    bit_count += 6;
    if (bit_count < 8) continue;
    bit_count -= 8;
    bytes += char(bits >> bit_count);
  }
  return bytes;
}

}  // namespace text
