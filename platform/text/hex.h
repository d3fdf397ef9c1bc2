// Bytes as hexadecimal digits, two for each, and back.
#pragma once

#include <charconv>
#include <optional>
#include <string>
#include <string_view>

namespace text {

// The value of one digit in either case, or -1.
template <class Char>
constexpr int HexDigit(Char c) {
  if (c >= '0' && c <= '9') return c - '0';
  if (c >= 'a' && c <= 'f') return c - 'a' + 10;
  return c >= 'A' && c <= 'F' ? c - 'A' + 10 : -1;
}

// In small letters.
inline std::string ToHex(std::string_view bytes) {
  constexpr char kDigits[] = "0123456789abcdef";
  std::string digits(2 * bytes.size(), '\0');
  char* at = digits.data();
  for (const unsigned char byte : bytes) {
    *at++ = kDigits[byte >> 4];
    *at++ = kDigits[byte & 15];
  }
  return digits;
}

// In either case. Nothing for any other text.
inline std::optional<std::string> FromHex(std::string_view digits) {
  if (digits.size() % 2) return std::nullopt;
  std::string bytes;
  for (const char* at = digits.data(); at != digits.data() + digits.size(); at += 2) {
    unsigned char byte = 0;
    if (std::from_chars(at, at + 2, byte, 16).ptr != at + 2) return std::nullopt;
    bytes += char(byte);
  }
  return bytes;
}

}  // namespace text
