/*
 * Turns what stands behind an "&" into the character it names, by number or by name.
 * WithoutReferences finds each "&" and hands the text behind it to TakeReference, which sends "#"
 * on to TakeNumber and looks other names up. Both shorten the caller's view by just what they
 * understood, so the search goes on right behind it, and an "&" that came out of a reference is
 * not read again.
 */
#include "outside/htmlreader/reference.h"

#include "outside/htmlreader/named_characters.h"
#include "platform/text/charset.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace html {
namespace {

constexpr size_t kLongestName = 32;
constexpr size_t kLongestOldName = 6;
constexpr char32_t kBeyondUnicode = 0x110000;

std::u16string Character(char32_t code) {
  if (code == 0 || code >= kBeyondUnicode || (code >= 0xD800 && code < 0xE000)) return u"\uFFFD";
  // Pages mean by these numbers the signs of windows-1252, not control characters.
  if (code >= 0x80 && code < 0xA0) return text::Decode(1252, std::string(1, char(code))).value();
  if (code < 0x10000) return {char16_t(code)};
  // A surrogate pair: 0x1F600 gives 0xD7C0 + 0x7D = 0xD83D and 0xDC00 | 0x200 = 0xDE00. 0xD7C0 is
  // 0xD800 less the 0x40 that 0x10000 >> 10 would add.
  return {char16_t(0xD7C0 + (code >> 10)), char16_t(0xDC00 | (code & 0x3FF))};
}

char32_t DigitOf(char16_t c) {
  return text::IsDigit(c) ? c - '0' : text::IsLetter(c) ? text::ToLowerAscii(c) - 'a' + 10 : 99;
}

std::u16string TakeNumber(std::u16string_view& rest) {
  const bool is_hex = rest.substr(1, 1) == u"x" || rest.substr(1, 1) == u"X";
  const char32_t base = is_hex ? 16 : 10;
  const size_t start = is_hex ? 2 : 1;
  size_t end = start;
  char32_t code = 0;
  // The limit at each digit keeps long numbers from overflowing, and Character turns it into
  // U+FFFD.
  for (; end < rest.size() && DigitOf(rest[end]) < base; ++end)
    code = std::min<char32_t>(code * base + DigitOf(rest[end]), kBeyondUnicode);
  if (end == start) return u"&";
  rest.remove_prefix(end);
  if (rest.starts_with(u';')) rest.remove_prefix(1);
  return Character(code);
}

}  // namespace

std::u16string TakeReference(std::u16string_view& rest, Place place) {
  if (rest.starts_with(u'#')) return TakeNumber(rest);
  std::string name;
  while (name.size() < std::min(rest.size(), kLongestName)) {
    const char16_t c = rest[name.size()];
    if (!text::IsLetter(c) && !text::IsDigit(c)) break;
    name += char(c);
  }
  const std::u16string_view behind = rest.substr(name.size());
  const auto take = [&](std::u16string_view character, size_t size) {
    if (!character.empty()) rest.remove_prefix(size);
    return std::u16string(character);
  };
  std::u16string character;
  if (behind.starts_with(u';')) character = take(FindNamedCharacter(name), name.size() + 1);
  // The oldest names need no semicolon, and in a text not even the end of the word.
  for (size_t size = std::min(name.size(), kLongestOldName); character.empty() && size >= 2; --size) {
    // A size below that of the name would part a word, so here only the whole name is tried, and
    // one of more than six characters not at all.
    if (place == Place::kAddress && (size < name.size() || behind.starts_with(u'='))) break;
    character = take(FindOldNamedCharacter(std::string_view(name).substr(0, size)), size);
  }
  return character.empty() ? u"&" : character;
}

std::u16string_view WithoutReferences(std::u16string_view text, Place place, std::u16string* buffer) {
  if (std::ranges::find(text, u'&') == text.end()) return text;
  // The text must not lie in the buffer, which is emptied before the text is read.
  buffer->clear();
  for (size_t at; (at = text.find(u'&')) != text.npos;) {
    *buffer += text.substr(0, at);
    text.remove_prefix(at + 1);
    *buffer += TakeReference(text, place);
  }
  return *buffer += text;
}

}  // namespace html
