// The alphabets of the transfer encodings, and the fast loops that turn whole blocks into Base64 and back.
#pragma once

#include <string_view>

#include "platform/text/types.h"

namespace mime {

constexpr size_t EncodedBase64Size(size_t bytes) {
  return (bytes + 2) / 3 * 4;
}

// Writes the padded text of all bytes and returns its end.
char* EncodeBase64(std::string_view bytes, char* text);

// The six bits of a character; 0 for one outside the alphabet.
BYTE Base64Value(char c);

// Decodes whole groups of four characters of the alphabet, up to the first group that holds anything else. Moves `text`
// behind what was taken and returns the end of the bytes written.
char* DecodeBase64Groups(std::string_view* text, char* bytes);

// Whether a character belongs to the alphabet or is the padding.
bool IsBase64(char c);

constexpr BYTE UuValue(char c) {
  return BYTE(c - 32) & 63;
}
constexpr char UuCharacter(DWORD value) {
  return (value & 63) == 0 ? '`' : char((value & 63) + 32);
}

}  // namespace mime
