/*
 * Two loops carry the conversions. Reading goes through ForEachSequence, which decodes one
 * sequence at a time and passes it to a callback that filters, stores, counts or stops; writing
 * goes through Append, which encodes unit by unit. Both end at the first character that does not
 * fit the room, and the conversion returns 0, while dropped or invalid input leaves the result at
 * 1. The conversions for the different widths differ only in their unit type and highest code
 * point.
 */
#include "common/util/utf8.h"

#include <bit>
#include <type_traits>

namespace util {
namespace {

constexpr DWORD kHighest = 0xFFFF;

// Hands each valid sequence and its code point to `take`, until that returns false. Invalid bytes are skipped.
template <class Take>
bool ForEachSequence(std::string_view utf8, Take take) {
  while (!utf8.empty()) {
    DWORD code_point = 0;
    const int length = HlpUtf8Decode(utf8, code_point);
    if (length > 0 && !take(code_point, utf8.substr(0, length))) return false;
    // Only one byte is skipped after a failure, as a valid sequence may start right behind it: in
    // C3 41 the first byte fails and 41 is still read as A.
    utf8.remove_prefix(length > 0 ? length : 1);
  }
  return true;
}

template <class Unit>
int Decode(std::string_view utf8, std::basic_string<Unit>& text, DWORD highest, size_t room) {
  text.clear();
  return ForEachSequence(utf8, [&](DWORD code_point, std::string_view) {
    if (code_point > highest) return true;
    // Room 3 takes two units and leaves the third place for the terminator. kAnyRoom is the
    // largest size_t, so it sets no limit in practice.
    if (text.size() + 1 >= room) return false;
    text += static_cast<Unit>(code_point);
    return true;
  });
}

template <class Unit>
int Append(std::string& utf8, std::basic_string_view<Unit> text, size_t room) {
  for (const Unit unit : text) {
    char bytes[6];
    int count = 0;
    // Without the unsigned type a Latin-1 E9 in a signed char would widen to FFFFFFE9 and be
    // dropped.
    if (!HlpUtf8Encode(static_cast<std::make_unsigned_t<Unit>>(unit), bytes, count)) continue;
    if (utf8.size() + count >= room) return 0;
    utf8.append(bytes, count);
  }
  return 1;
}

template <class Unit>
int Encode(std::basic_string_view<Unit> text, std::string& utf8, size_t room) {
  utf8.clear();
  return Append(utf8, text, room);
}

template <class Unit>
size_t EncodedLength(std::basic_string_view<Unit> text) {
  std::string utf8;
  // Encodes for real, so the length leaves out exactly what a conversion drops.
  Append(utf8, text, kAnyRoom);
  return utf8.size();
}

bool AllUpTo(std::string_view utf8, DWORD highest) {
  return ForEachSequence(utf8, [=](DWORD code_point, std::string_view) { return code_point <= highest; });
}

}  // namespace

int HlpUtf8Decode(std::string_view utf8, DWORD& code_point) {
  if (utf8.empty()) return -1;
  const BYTE first = static_cast<BYTE>(utf8[0]);
  if (first < 0x80) {
    code_point = first;
    return 1;
  }
  // The first byte has as many leading ones as the sequence has bytes.
  const int length = std::countl_one(first);
  // A single leading one marks a byte from inside a sequence, and seven or eight (FE and FF) begin
  // none. On failure code_point stays untouched.
  if (length < 2 || length > 6 || utf8.size() < static_cast<size_t>(length)) return -1;
  // The mask leaves the payload of the first byte, and each further byte adds six bits: E2 82 AC
  // gives 2, then 82, then 20AC.
  DWORD code = first & (0x7F >> length);
  for (int i = 1; i < length; ++i) {
    const BYTE next = static_cast<BYTE>(utf8[i]);
    if ((next & 0xC0) != 0x80) return -1;
    code = code << 6 | (next & 0x3F);
  }
  code_point = code;
  return length;
}

int HlpUtf8Encode(DWORD code_point, char* bytes, int& count) {
  if (code_point < 0x80) {
    bytes[0] = static_cast<char>(code_point);
    count = 1;
    return 1;
  }
  count = 0;
  // Six bytes hold at most 5 * 6 + 1 = 31 bits, so beyond this check the search for the count ends
  // at six at the latest.
  if (code_point > 0x7FFFFFFF) return 0;
  // Each byte behind the first holds six bits, and the first one six less its place.
  count = 2;
  while (code_point >> (5 * count + 1)) ++count;
  DWORD rest = code_point;
  for (int i = count - 1; i > 0; --i, rest >>= 6) bytes[i] = static_cast<char>(0x80 | (rest & 0x3F));
  // The shift leaves as many leading ones as there are bytes: for three the low byte is E0, and
  // with the remaining 2 of 20AC it becomes E2.
  bytes[0] = static_cast<char>(0xFF00 >> count | rest);
  return code_point <= kHighest;
}

void HlpUtf8Clean(std::string& utf8) {
  std::string clean;
  HlpUtf8AppendBytes(clean, utf8);
  utf8 = std::move(clean);
}

size_t HlpUtf8Length(std::string_view latin1) {
  return EncodedLength(latin1);
}
size_t HlpUtf8Length(std::u16string_view text) {
  return EncodedLength(text);
}
size_t HlpUtf8Length(std::u32string_view text) {
  return EncodedLength(text);
}

size_t HlpUtf8CountChars(std::string_view utf8) {
  size_t count = 0;
  // The incremented count is not zero, so the walk goes on to the end.
  ForEachSequence(utf8, [&](DWORD, std::string_view) { return ++count; });
  return count;
}
int HlpUtf8IsLatin1(std::string_view utf8) {
  return AllUpTo(utf8, 0xFF);
}
int HlpUtf8IsBmp(std::string_view utf8) {
  return AllUpTo(utf8, kHighest);
}

int HlpUtf8ToUtf32(std::string_view utf8, std::u32string& text, size_t room) {
  return Decode(utf8, text, kHighest, room);
}
int HlpUtf8ToUtf16(std::string_view utf8, std::u16string& text, size_t room) {
  return Decode(utf8, text, kHighest, room);
}
int HlpUtf8ToLatin1(std::string_view utf8, std::string& latin1, size_t room) {
  return Decode(utf8, latin1, 0xFF, room);
}

int HlpUtf32ToUtf8(std::u32string_view text, std::string& utf8, size_t room) {
  return Encode(text, utf8, room);
}
int HlpUtf16ToUtf8(std::u16string_view text, std::string& utf8, size_t room) {
  return Encode(text, utf8, room);
}
int HlpLatin1ToUtf8(std::string_view latin1, std::string& utf8, size_t room) {
  return Encode(latin1, utf8, room);
}

int HlpUtf8AppendUtf32(std::string& utf8, std::u32string_view text, size_t room) {
  return Append(utf8, text, room);
}
int HlpUtf8AppendUtf16(std::string& utf8, std::u16string_view text, size_t room) {
  return Append(utf8, text, room);
}
int HlpUtf8AppendLatin1(std::string& utf8, std::string_view latin1, size_t room) {
  return Append(utf8, latin1, room);
}
int HlpUtf8AppendBytes(std::string& utf8, std::string_view more_utf8, size_t room) {
  return ForEachSequence(more_utf8, [&](DWORD code_point, std::string_view sequence) {
    if (code_point > kHighest) return true;
    if (utf8.size() + sequence.size() >= room) return false;
    utf8 += sequence;
    return true;
  });
}

}  // namespace util
