/*
 * Turns bytes into Base64 and back with tables that are computed at compile time. Encoding looks
 * up twelve bits at a time; decoding joins four table entries into a group of 24 bits. The output
 * buffer is not checked: the caller provides EncodedBase64Size bytes for encoding, and three bytes
 * for each four characters for decoding.
 */
#include "mime/alphabets.h"

#include <array>
#include <cstring>

namespace mime {
namespace {

constexpr std::string_view kAlphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
// Lies above the 24 bits of a group, so it survives the OR of four entries and one test covers
// them all.
constexpr DWORD kForeign = 0x80000000;

// Two characters for each twelve bits.
constexpr auto kPairs = [] {
  std::array<std::array<char, 2>, 4096> pairs{};
  for (size_t i = 0; i < pairs.size(); ++i) pairs[i] = {kAlphabet[i >> 6], kAlphabet[i & 63]};
  return pairs;
}();

// For each place in a group, the character's bits where they belong in the 24-bit value.
constexpr auto kPlaces = [] {
  std::array<std::array<DWORD, 256>, 4> places{};
  for (auto& place : places) place.fill(kForeign);
  for (size_t value = 0; value < kAlphabet.size(); ++value) {
    // The shifts are 18, 12, 6 and 0: a B, whose value is 1, stands for 0x40000 in the first place
    // and for 1 in the last.
    for (size_t place = 0; place < 4; ++place) places[place][BYTE(kAlphabet[value])] = DWORD(value) << (18 - 6 * place);
  }
  return places;
}();

}  // namespace

char* EncodeBase64(std::string_view bytes, char* text) {
  const BYTE* from = reinterpret_cast<const BYTE*>(bytes.data());
  size_t left = bytes.size();
  for (; left >= 3; left -= 3, from += 3, text += 4) {
    // "Man" gives 0x4D616E; its halves 0x4D6 and 0x16E stand for "TW" and "Fu".
    const DWORD group = DWORD(from[0]) << 16 | DWORD(from[1]) << 8 | from[2];
    std::memcpy(text, kPairs[group >> 12].data(), 2);
    std::memcpy(text + 2, kPairs[group & 0xFFF].data(), 2);
  }
  if (left > 0) {
    // Missing bytes count as zero bits: a single "M" becomes "TQ==".
    const DWORD group = DWORD(from[0]) << 16 | (left == 2 ? DWORD(from[1]) << 8 : 0);
    std::memcpy(text, kPairs[group >> 12].data(), 2);
    text[2] = left == 2 ? kPairs[group & 0xFFF][0] : '=';
    text[3] = '=';
    text += 4;
  }
  return text;
}

BYTE Base64Value(char c) {
  // In the last place the shift is 0, so the entry is the value itself.
  const DWORD value = kPlaces[3][BYTE(c)];
  return value == kForeign ? 0 : BYTE(value);
}

char* DecodeBase64Groups(std::string_view* text, char* bytes) {
  const BYTE* from = reinterpret_cast<const BYTE*>(text->data());
  // Rounded down to whole groups; one to three characters at the end stay in the text.
  const BYTE* const end = from + text->size() / 4 * 4;
  for (; from != end; from += 4, bytes += 3) {
    const DWORD group = kPlaces[0][from[0]] | kPlaces[1][from[1]] | kPlaces[2][from[2]] | kPlaces[3][from[3]];
    // The padding is foreign as well, so a padded last group is left to the caller.
    if (group & kForeign) break;
    bytes[0] = char(group >> 16);
    bytes[1] = char(group >> 8);
    bytes[2] = char(group);
  }
  text->remove_prefix(reinterpret_cast<const char*>(from) - text->data());
  return bytes;
}

bool IsBase64(char c) {
  return c == '=' || kPlaces[0][BYTE(c)] != kForeign;
}

}  // namespace mime
