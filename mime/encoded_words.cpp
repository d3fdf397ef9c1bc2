/*
 * Reads header values that mix plain text with encoded words, and makes such words from UTF-8.
 * Decoding runs from left to right: each search starts where the last word ended, the text between
 * is read by itself, and the bytes of neighbouring words are gathered until the charset changes or
 * other text comes. What can't be understood stays visible: a word with an unknown letter is kept
 * as written, and one in an unknown charset is read in the ANSI code page. No state is kept
 * between calls.
 */
#include "mime/encoded_words.h"

#include <optional>
#include <utility>

#include "mime/alphabets.h"
#include "platform/text/charset.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"
#include "platform/text/hex.h"

namespace mime {
namespace {

// `start` and `end` enclose the word with its "=?" and "?=". The views point into the searched
// value, which must outlive them.
struct Word {
  size_t start;
  size_t end;
  std::string_view charset;
  char encoding;
  std::string_view text;
};

// The next "=?charset?letter?text?=". One pass: when a part of it cannot be found, no later word can be complete
// either.
std::optional<Word> FindWord(std::string_view value, size_t from) {
  const size_t start = value.find("=?", from);
  if (start == value.npos) return std::nullopt;
  // The right "?" has another one two places on, with the single letter between them. In
  // "=?a?bc?q?d?=" the first is passed over, so the charset is "a?bc", the letter "q" and the text
  // "d".
  size_t mark = value.find('?', start + 3);
  while (mark != value.npos && (mark + 2 >= value.size() || value[mark + 2] != '?')) mark = value.find('?', mark + 1);
  if (mark == value.npos) return std::nullopt;
  // Starts behind the "?" that follows the letter: with a text such as "=C3=A4", that "?" and the
  // first "=" would pass for the end.
  const size_t end = value.find("?=", mark + 3);
  if (end == value.npos) return std::nullopt;
  return Word{start, end + 2, value.substr(start + 2, mark - start - 2), value[mark + 1],
              value.substr(mark + 3, end - mark - 3)};
}

std::string DecodeQ(std::string_view text) {
  std::string bytes;
  bytes.reserve(text.size());
  for (size_t i = 0; i < text.size(); ++i) {
    // An "=" without two hex digits behind it stays as it is: "XYb=4" comes out unchanged.
    if (text[i] == '=' && i + 2 < text.size()) {
      const int high = text::HexDigit(text[i + 1]);
      const int low = text::HexDigit(text[i + 2]);
      if (high >= 0 && low >= 0) {
        bytes += char(high << 4 | low);
        i += 2;
        continue;
      }
    }
    bytes += text[i] == '_' ? ' ' : text[i];
  }
  return bytes;
}

std::u16string FromOutside(std::string_view bytes, DWORD encoding) {
  constexpr char16_t kReplacement = u'\uFFFD';
  // U+FFFD stands for bytes without a meaning. Valid UTF-8 never gets to `encoding`, and a
  // decoding that leaves even one such mark is given up as a whole.
  if (encoding != text::kAnsiText && text::FromUtf8(bytes).find(kReplacement) != std::u16string::npos) {
    std::optional<std::u16string> decoded = text::Decode(encoding, bytes);
    if (decoded && decoded->find(kReplacement) == decoded->npos) return *std::move(decoded);
  }
  return text::FromAnsi(bytes);
}

}  // namespace

std::u16string FromCharset(std::string_view bytes, std::string_view name) {
  name = name.substr(0, name.find('*'));  // "utf-8*en"
  const std::optional<DWORD> encoding = text::EncodingOfText(name, false, bytes);
  return encoding ? text::Decode(*encoding, bytes).value() : text::FromAnsi(bytes);
}

std::u16string DecodeWords(std::string_view value, DWORD encoding) {
  std::u16string result;
  size_t position = 0;
  // Of neighbouring words in one charset: some mailers cut a letter in two.
  std::string bytes;
  std::string_view charset;
  const auto end_run = [&] { result += FromCharset(std::exchange(bytes, {}), charset); };
  while (const std::optional<Word> word = FindWord(value, position)) {
    const std::string_view gap = value.substr(position, word->start - position);
    // Only blanks between two words disappear; those in front of the first word are text.
    const bool is_next = position > 0 && gap.find_first_not_of(" \t") == gap.npos;
    // The run has to be decoded before the gap is added and `charset` is replaced, as it stands in
    // front of the one and needs the old value of the other.
    if (!is_next || !text::EqualNoCaseAscii(word->charset, charset)) end_run();
    if (!is_next) result += FromOutside(gap, encoding);
    charset = word->charset;
    switch (text::ToLowerAscii(word->encoding)) {
      case 'q':
        bytes += DecodeQ(word->text);
        break;
      case 'b':
        bytes += Base64DecodeString(word->text);
        break;
      default:
        end_run();
        result += text::FromAnsi(value.substr(word->start, word->end - word->start));
    }
    position = word->end;
  }
  end_run();
  result += FromOutside(value.substr(position), encoding);
  std::erase(result, u'\0');  // nobody sees it, but it would end the text for much of what reads it
  return result;
}

std::u16string DropWords(std::string_view value) {
  std::u16string rest;
  size_t position = 0;
  while (const std::optional<Word> word = FindWord(value, position)) {
    rest += text::FromAnsi(value.substr(position, word->start - position));
    position = word->end;
  }
  return rest += text::FromAnsi(value.substr(position));
}

std::string EncodeWords(std::string_view utf8, size_t characters_per_word) {
  constexpr size_t kGroup = 3;  // bytes, which need no padding: some readers stop at it, and lose all further words
  // Bytes of the form 10xxxxxx continue a UTF-8 character, and no word may begin with one.
  const auto is_start = [](char c) { return (c & 0xC0) != 0x80; };
  std::string words;
  for (size_t start = 0; start < utf8.size();) {
    size_t end = utf8.size();
    if (characters_per_word > 0) {
      size_t characters = 0, whole_groups = start;
      for (end = start; end < utf8.size(); ++end) {
        if (!is_start(utf8[end])) continue;
        // Remembers the last place where a character and a group of 3 bytes end together. With a
        // limit of 5 and characters of 2 bytes, the limit is reached at byte 10, but the word ends
        // at byte 6.
        if ((end - start) % kGroup == 0) whole_groups = end;
        if (characters++ == characters_per_word) break;
      }
      // Without such a place the word ends at the limit and is padded; going back to `start` would
      // never get on.
      if (end < utf8.size() && whole_groups > start) end = whole_groups;
    }
    if (!words.empty()) words += ' ';
    words += "=?utf-8?B?" + Base64EncodeString(utf8.substr(start, end - start)) + "?=";
    start = end;
  }
  return words;
}

std::string Base64EncodeString(std::string_view bytes) {
  std::string text(EncodedBase64Size(bytes.size()), '\0');
  EncodeBase64(bytes, text.data());
  return text;
}

std::string Base64DecodeString(std::string_view text) {
  std::string bytes;
  bytes.reserve(text.size() / 4 * 3 + 3);
  DWORD bits = 0;
  int count = 0;  // of those that wait for a whole byte
  for (const char c : text) {
    // Padding drops the bits that are pending, so what follows starts a new group.
    if (c == '=') count = 0;
    if (c == '=' || !IsBase64(c)) continue;
    bits = bits << 6 | Base64Value(c);
    count += 6;
    if (count < 8) continue;
    count -= 8;
    bytes += char(bits >> count);
  }
  return bytes;
}

}  // namespace mime
