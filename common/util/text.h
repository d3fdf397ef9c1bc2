// Plain-text operations in both widths: trimming, keeping and removing characters, searching, numbers, and the texts of
// dates and system errors.
#pragma once

#include <algorithm>
#include <functional>
#include <string>
#include <string_view>

#include "common/util/text_arg.h"
#include "platform/system/loader.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"
#include "platform/text/date.h"

namespace util {

inline int HlpIsEmpty(const TextArg& text) {
  return text.empty();
}

template <class Char>
void HlpTrimLeft(std::basic_string<Char>& text) {
  text.erase(text.begin(), std::ranges::find_if_not(text, text::IsSpace<Char>));
}
template <class Char>
void HlpTrimRight(std::basic_string<Char>& text) {
  while (!text.empty() && text::IsSpace(text.back())) text.pop_back();
}
template <class Char>
void HlpTrim(std::basic_string<Char>& text) {
  HlpTrimRight(text);
  HlpTrimLeft(text);
}

template <class Char>
void HlpRemoveWhiteSpace(std::basic_string<Char>& text) {
  std::erase_if(text, text::IsSpace<Char>);
}
template <class Char>
void HlpKeepDigits(std::basic_string<Char>& text) {
  std::erase_if(text, std::not_fn(text::IsDigit<Char>));
}
template <class Char>
void HlpKeepLetters(std::basic_string<Char>& text) {
  std::erase_if(text, std::not_fn(text::IsLetter<Char>));
}

// Done on the wide form: a character of a narrow text can be several bytes.
template <class Char>
void HlpKeepChars(std::basic_string<Char>& text, const TextArg& set) {
  std::u16string wide = TextArg(text).Wide();
  std::erase_if(wide, [kept = set.Wide()](char16_t c) { return kept.find(c) == kept.npos; });
  text = ConvertTo<Char>(wide);
}
template <class Char>
void HlpRemoveChars(std::basic_string<Char>& text, const TextArg& set) {
  std::u16string wide = TextArg(text).Wide();
  std::erase_if(wide, [removed = set.Wide()](char16_t c) { return removed.find(c) != removed.npos; });
  text = ConvertTo<Char>(wide);
}

template <class Char>
void HlpRemoveLeading(std::basic_string<Char>& text, size_t count) {
  text.erase(0, count);
}
// The new characters are zero, for the caller to fill.
template <class Char>
void HlpInsertRoom(std::basic_string<Char>& text, size_t count) {
  text.insert(0, count, Char());
}

int HlpCountChar(const TextArg& text, char16_t c);
int HlpHasLetter(const TextArg& text);

// The number that the text's digits make, without a sign; the largest one when they make more.
DWORD HlpToNumber(const TextArg& text);

// Position in the text as it stands, or -1.
int HlpFindNoCase(const auto& text, const auto& part) {
  return static_cast<int>(text::FindNoCase(AsView(text), AsView(part)));
}

// Only the first occurrence; 0 when there is none.
template <class Char>
int HlpReplaceNoCase(std::basic_string<Char>& text, const TextArg& part, const TextArg& replacement) {
  // In the wide form a text and its folded form have the same length.
  std::u16string wide = TextArg(text).Wide();
  const std::u16string wide_part = part.Wide();
  const size_t found = wide_part.empty() ? wide.npos : text::FindNoCase(wide, wide_part);
  if (found == wide.npos) return 0;
  text = ConvertTo<Char>(wide.replace(found, wide_part.size(), replacement.Wide()));
  return 1;
}

// Between the ANSI code page and UTF-16.
inline void HlpWideToNarrow(std::u16string_view text, std::string& narrow) {
  narrow = text::ToAnsi(text);
}
inline void HlpNarrowToWide(std::string_view text, std::u16string& wide) {
  wide = text::FromAnsi(text);
}
inline std::string HlpWideToUtf8String(std::u16string_view text) {
  return text::ToUtf8(text);
}
inline std::u16string HlpUtf8ToWideString(std::string_view utf8) {
  return text::FromUtf8(utf8);
}

void HlpFormatTime(const text::DateTime& time, TextOut text);
void HlpFormatDate(const text::DateTime& date, TextOut text, bool long_form = false);
void HlpFormatDateTime(const text::DateTime& date, TextOut text, bool long_form = false);

// The text of an error number on one line. A module that is given is asked first. 0 when there is no text.
int HlpFormatSystemError(DWORD error, TextOut text, const sys::Module* module = nullptr);

}  // namespace util
