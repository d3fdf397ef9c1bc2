// Conversions between UTF-16, UTF-8 and the ANSI code page. Nearly all text is ASCII or valid UTF-8, so these are loops
// of our own; other code pages go through the charset converter.
#include "platform/text/convert.h"

#include "platform/system/registry.h"
#include "platform/text/characters.h"
#include "platform/text/charset.h"

namespace text {
namespace {

constexpr char16_t kWindows1252[32] = {  // 0x80 to 0x9F; elsewhere a byte is its own code point
    0x20AC, 0x0081, 0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021, 0x02C6, 0x2030, 0x0160,
    0x2039, 0x0152, 0x008D, 0x017D, 0x008F, 0x0090, 0x2018, 0x2019, 0x201C, 0x201D, 0x2022,
    0x2013, 0x2014, 0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0x009D, 0x017E, 0x0178};

char32_t FromWindows1252(char byte) {
  const BYTE value = static_cast<BYTE>(byte);
  return value >= 0x80 && value < 0xA0 ? kWindows1252[value - 0x80] : value;
}

bool IsAscii(const char* eight_bytes) {
  std::uint64_t word;
  std::memcpy(&word, eight_bytes, sizeof word);
  return (word & 0x8080808080808080) == 0;
}

// Reads UTF-8; `invalid` says what a byte that is none stands for.
template <class Invalid>
std::u16string Widen(std::string_view utf8, Invalid invalid) {
  // One unit per byte is room enough: sequences of up to three bytes give one unit, four bytes
  // give two, and a malformed byte gives one.
  std::u16string result(utf8.size(), u'\0');
  char16_t* out = result.data();
  const char* at = utf8.data();
  const char* const end = at + utf8.size();
  while (at != end) {
    while (end - at >= 8 && IsAscii(at)) {
      for (int i = 0; i < 8; ++i) out[i] = static_cast<char16_t>(at[i]);
      at += 8;
      out += 8;
    }
    if (at == end) break;
    const char first = *at;
    const char32_t code = TakeUtf8(at, end);
    out = PutUtf16(code == kInvalid ? invalid(first) : code, out);
  }
  result.resize(out - result.data());
  return result;
}

bool IsAscii(const char16_t* eight_units) {
  std::uint64_t words[2];
  std::memcpy(words, eight_units, sizeof words);
  return ((words[0] | words[1]) & 0xFF80FF80FF80FF80) == 0;
}

// ToUtf8 writes into a buffer of exactly this size, so the counts here must match what PutUtf8
// writes: 2 for ä, 3 for €, 4 for U+10400.
size_t Utf8Size(std::u16string_view text) {
  size_t size = 0;
  const char16_t* at = text.data();
  const char16_t* const end = at + text.size();
  while (at != end) {
    for (; end - at >= 8 && IsAscii(at); at += 8) size += 8;
    if (at == end) break;
    const char32_t code = TakeUtf16(at, end);
    size += code < 0x80 ? 1 : code < 0x800 ? 2 : code < 0x10000 ? 3 : 4;
  }
  return size;
}

bool IsAnsiCodePage(DWORD page) {
  return (page >= 1250 && page <= 1258) || page == 874 || page == 932 || page == 936 || page == 949 || page == 950;
}

// A missing key, a missing value and a page not on the list all end as UTF-8. The result is thus
// never 0, which AnsiCodePage keeps for "not known yet".
DWORD ReadCodePage() {
  sys::RegKey key;
  if (key.Open(sys::RegRoot::kLocalMachine, u"SYSTEM\\Platform") != 0) return kUtf8;
  const DWORD page = key.Number(u"codepage").value_or(kUtf8);
  return IsAnsiCodePage(page) ? page : kUtf8;
}

}  // namespace

std::u16string FromUtf8(std::string_view utf8) {
  return Widen(utf8, [](char) { return kReplacement; });
}

std::string ToUtf8(std::u16string_view text) {
  std::string result(Utf8Size(text), '\0');
  char* out = result.data();
  const char16_t* at = text.data();
  const char16_t* const end = at + text.size();
  while (at != end) {
    for (; end - at >= 8 && IsAscii(at); at += 8, out += 8) {
      for (int i = 0; i < 8; ++i) out[i] = static_cast<char>(at[i]);
    }
    if (at != end) out = PutUtf8(TakeUtf16(at, end), out);
  }
  return result;
}

// With UTF-8 as the page, stray bytes are read as windows-1252: C3 9C and a lone DC in one text
// both become Ü. FromUtf8 puts the replacement character instead.
std::u16string FromAnsi(std::string_view ansi) {
  const DWORD page = AnsiCodePage();
  return page == kUtf8 ? Widen(ansi, FromWindows1252) : Decode(page, ansi).value_or(std::u16string());
}

std::string ToAnsi(std::u16string_view text) {
  const DWORD page = AnsiCodePage();
  return page == kUtf8 ? ToUtf8(text) : Encode(page, text).value_or(std::string());
}

// The first answer stands for the whole process. The registry may write texts while it is being asked; they are UTF-8.
DWORD AnsiCodePage() {
  static std::atomic<DWORD> code_page = 0;
  DWORD known = code_page.load(std::memory_order_relaxed);
  if (known != 0) return known;
  thread_local bool reading = false;
  // Stops the recursion when reading the registry converts text on this same thread. The answer is
  // not stored, and the flag is per thread, so others don't get this stopgap.
  if (reading) return kUtf8;
  reading = true;
  const DWORD page = ReadCodePage();
  reading = false;
  // Several threads may have read the registry at once. The first to store wins; for the others
  // the failed exchange loads the stored page into known, so all return the same.
  return code_page.compare_exchange_strong(known, page) ? page : known;
}

std::optional<std::string> CharToAnsi(char16_t unit) {
  if (IsSurrogate(unit)) return std::nullopt;
  std::string result = ToAnsi(std::u16string_view(&unit, 1));
  // Encode writes a question mark for what the page lacks, so one counts as failure unless it was
  // the character asked for.
  if (result.empty() || (result == "?" && unit != '?')) return std::nullopt;
  return result;
}

std::string WideToNarrow(std::u16string_view text) {
  std::string result(text.size(), '\0');
  for (size_t i = 0; i < text.size(); ++i) result[i] = static_cast<char>(text[i]);
  return result;
}

std::u16string NarrowToWide(std::string_view bytes) {
  std::u16string result(bytes.size(), u'\0');
  // The cast prevents sign extension: 0xE4 becomes 0x00E4, not 0xFFE4.
  for (size_t i = 0; i < bytes.size(); ++i) result[i] = static_cast<BYTE>(bytes[i]);
  return result;
}

char32_t TakeAnsi(const char*& at, const char* end) {
  if (static_cast<BYTE>(*at) < 0x80) return static_cast<BYTE>(*at++);
  const DWORD page = AnsiCodePage();
  const char* const start = at;
  if (page == kUtf8) {
    const char32_t code = TakeUtf8(at, end);
    return code == kInvalid ? FromWindows1252(*start) : code;
  }
  // Asking about the first byte alone tells whether it opens a pair: in 932, 0x82 does and 0xB1
  // does not. At the very end such a byte is taken alone, decodes to nothing and becomes the
  // replacement character.
  at += TornBytes(page, std::string_view(start, 1)) != 0 && end - start > 1 ? 2 : 1;
  const std::u16string one = FromAnsi(std::string_view(start, at - start));
  return one.empty() ? kReplacement : one.front();
}

size_t TornBytes(DWORD code_page, std::string_view text) {
  if (code_page == kUtf8) {
    // Looks back for the last byte that starts a character and returns its distance from the end
    // if it announces more bytes than follow. After F0 9F 98 that is 3, after C3 A4 it is 0. Three
    // steps suffice, since a four-byte character that starts further back is complete.
    for (size_t back = 1; back <= 3 && back <= text.size(); ++back) {
      const BYTE byte = static_cast<BYTE>(text[text.size() - back]);
      if ((byte & 0xC0) != 0x80) return static_cast<size_t>(Utf8More(byte)) >= back ? back : 0;
    }
    return 0;
  }
  if (code_page != 932 && code_page != 936 && code_page != 949 && code_page != 950) return 0;
  // Second bytes look like first ones, so characters can be told apart only from the start.
  size_t at = 0;
  while (at < text.size()) {
    const BYTE byte = static_cast<BYTE>(text[at]);
    const bool single = byte <= 0x80 || byte == 0xFF || (code_page == 932 && byte >= 0xA0 && byte < 0xE0);
    at += single ? 1 : 2;
  }
  // A pair without its second byte carries the position one past the end: for "a" and 0x82 in 932
  // it goes 0, 1, 3 with a size of 2.
  return at > text.size() ? 1 : 0;
}

}  // namespace text
