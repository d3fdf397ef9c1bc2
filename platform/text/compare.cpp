// Case by Unicode's simple mappings, which take one character to one character: positions in a text keep their meaning.
#include "platform/text/compare.h"

#include <unicode/uchar.h>

#include "platform/text/characters.h"
#include "platform/text/convert.h"

namespace text {
namespace {

// Compare, Find and FoldCase all fold through here, which is why texts that compare equal also get
// the same key. The ASCII branch gives what ICU would and saves the call.
char32_t Fold(char32_t code) {
  return code < 0x80 ? ToLowerAscii(code) : static_cast<char32_t>(u_foldCase(code, U_FOLD_CASE_DEFAULT));
}
// Not the same as Fold: a final ς stays ς here, while Fold makes it σ.
char32_t Lower(char32_t code) {
  return code < 0x80 ? ToLowerAscii(code) : static_cast<char32_t>(u_tolower(code));
}
char32_t Upper(char32_t code) {
  return static_cast<char32_t>(u_toupper(code));
}

// Orders by code point, not by unit: U+FFFF comes before U+10400, though the latter begins with
// the smaller unit 0xD801.
template <class Char>
int Compare(std::basic_string_view<Char> a, std::basic_string_view<Char> b) {
  const Char *at_a = a.data(), *at_b = b.data();
  const Char *const end_a = at_a + a.size(), *const end_b = at_b + b.size();
  while (at_a != end_a && at_b != end_b) {
    // The shortcut must stay with ASCII. Ä and ä in UTF-8 are C3 84 and C3 A4; skipping the equal
    // C3 would leave both pointers inside a character.
    if (*at_a == *at_b && (*at_a & ~0x7F) == 0) {  // by far the most frequent
      ++at_a;
      ++at_b;
      continue;
    }
    const char32_t code_a = Fold(Take(at_a, end_a));
    const char32_t code_b = Fold(Take(at_b, end_b));
    if (code_a != code_b) return code_a < code_b ? -1 : 1;
  }
  // At least one text is used up here. The one with characters left is the greater, and 0 means
  // that both ended together.
  return (at_a != end_a) - (at_b != end_b);
}

template <class Char>
bool BeginsWith(const Char* at, const Char* end, const Char* part, const Char* part_end) {
  while (part != part_end) {
    if (at == end || Fold(Take(at, end)) != Fold(Take(part, part_end))) return false;
  }
  return true;
}

// Tries one character after another as the start. For "AAB" in "aaab" the try at 0 fails on its
// third letter and the one at 1 succeeds. BeginsWith works on copies of the pointers, so a failed
// try doesn't move the search.
template <class Char>
size_t Find(std::basic_string_view<Char> text, std::basic_string_view<Char> part, size_t from) {
  // Together these two checks let an empty part match at the text's end but not beyond it, and
  // they leave Take a character of the part to read below.
  if (from > text.size()) return text.npos;
  if (part.empty()) return from;
  const Char* rest = part.data();
  const Char* const part_end = rest + part.size();
  const char32_t first = Fold(Take(rest, part_end));
  const Char* at = text.data() + from;
  const Char* const end = text.data() + text.size();
  while (at != end) {
    const Char* const start = at;
    if (Fold(Take(at, end)) == first && BeginsWith(at, end, rest, part_end)) return start - text.data();
  }
  return text.npos;
}

template <class MapCode>
std::u16string Map(std::u16string_view text, MapCode map) {
  std::u16string result;
  result.reserve(text.size());
  const char16_t* at = text.data();
  for (const char16_t* const end = at + text.size(); at != end;) {
    char16_t character[2];
    result.append(character, PutUtf16(map(TakeUtf16(at, end)), character));
  }
  return result;
}

// Leaves a letter as it is when the code page has no place for its other form.
template <class MapCode>
std::string Map(std::string_view ansi, MapCode map) {
  std::string result;
  result.reserve(ansi.size());
  const char* at = ansi.data();
  for (const char* const end = at + ansi.size(); at != end;) {
    const char* const start = at;
    const char32_t code = Take(at, end);
    const char32_t mapped = map(code);
    if (mapped < 0x80) {
      result += static_cast<char>(mapped);
      continue;
    }
    // Stays empty when the letter has no other form or the page can't write it; then the original
    // bytes are copied. So a lone 0xDF read as ß is kept as that byte and not rewritten as UTF-8.
    std::optional<std::string> other;
    if (mapped != code) {
      char16_t character[2];
      const size_t size = PutUtf16(mapped, character) - character;
      // CharToAnsi reports a letter that the page lacks but refuses surrogates, so a pair goes
      // through ToAnsi.
      other = size == 1 ? CharToAnsi(character[0]) : ToAnsi(std::u16string_view(character, size));
    }
    result += other ? std::string_view(*other) : std::string_view(start, at - start);
  }
  return result;
}

template <class Char>
std::basic_string<Char> MapAscii(std::basic_string_view<Char> text) {
  std::basic_string<Char> result(text);
  for (Char& c : result) c = ToLowerAscii(c);
  return result;
}

template <class Char>
bool EqualAscii(std::basic_string_view<Char> a, std::basic_string_view<Char> b) {
  // With both ends given, texts of different length are unequal: "ab" is not "abc".
  return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                    [](Char x, Char y) { return x == y || ToLowerAscii(x) == ToLowerAscii(y); });
}

}  // namespace

int CompareNoCase(std::u16string_view a, std::u16string_view b) {
  return Compare(a, b);
}
int CompareNoCase(std::string_view a, std::string_view b) {
  return Compare(a, b);
}

std::u16string FoldCase(std::u16string_view text) {
  return Map(text, Fold);
}

size_t FindNoCase(std::u16string_view text, std::u16string_view part, size_t from) {
  return Find(text, part, from);
}
size_t FindNoCase(std::string_view text, std::string_view part, size_t from) {
  return Find(text, part, from);
}

std::u16string ToLower(std::u16string_view text) {
  return Map(text, Lower);
}
std::u16string ToUpper(std::u16string_view text) {
  return Map(text, Upper);
}
std::string ToLower(std::string_view ansi) {
  return Map(ansi, Lower);
}
std::string ToUpper(std::string_view ansi) {
  return Map(ansi, Upper);
}

std::string ToLowerAscii(std::string_view text) {
  return MapAscii(text);
}
std::u16string ToLowerAscii(std::u16string_view text) {
  return MapAscii(text);
}
bool EqualNoCaseAscii(std::string_view a, std::string_view b) {
  return EqualAscii(a, b);
}
bool EqualNoCaseAscii(std::u16string_view a, std::u16string_view b) {
  return EqualAscii(a, b);
}

}  // namespace text
