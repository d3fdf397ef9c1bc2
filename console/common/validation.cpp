/*
 * Checks typed text, for addresses and domains with small parsers that eat their part from the
 * front of a view. Those tests trim the text, chain the parsers and accept only if nothing is left
 * over, because TakeDomain by itself stops at the first character it cannot use. The tests for
 * files, paths, hosts and passwords look at single characters instead.
 */
#include "console/common/validation.h"

#include <unicode/uchar.h>

#include <algorithm>

#include "platform/text/compare.h"

namespace console {
namespace {

using Text = std::u16string_view;

// ICU knows letters and digits of all scripts. Half of a surrogate pair is neither, so letters
// beyond the BMP do not pass.
bool IsAlphanumeric(char16_t c) {
  return u_isalnum(c);
}

bool IsLocalPartChar(char16_t c) {
  return text::IsLetter(c) || text::IsDigit(c) || Text(u"!#$%&'()+-.^_").find(c) != Text::npos;
}

// Each of these takes what it reads from the front of `rest`.

template <class Test>
bool TakeRun(Text& rest, Test test) {
  const size_t length = std::ranges::find_if_not(rest, test) - rest.begin();
  rest.remove_prefix(length);
  return length > 0;
}

bool Take(Text& rest, char16_t c) {
  if (!rest.starts_with(c)) return false;
  rest.remove_prefix(1);
  return true;
}

// Hyphens must stand between alphanumeric runs: a--b passes, while -a and a- fail.
bool TakeLabel(Text& rest) {
  do {
    if (!TakeRun(rest, IsAlphanumeric)) return false;
  } while (TakeRun(rest, [](char16_t c) { return c == u'-'; }));
  return true;
}

// A dot at the very end closes the loop, so "example.org." passes; in "a..b" no label follows the
// first dot, and it fails.
bool TakeDomain(Text& rest) {
  do {
    if (!TakeLabel(rest)) return false;
  } while (Take(rest, u'.') && !rest.empty());
  return true;
}

bool TakeLocalPart(Text& rest) {
  if (!Take(rest, u'"')) return !rest.starts_with(u'.') && TakeRun(rest, IsLocalPartChar);
  // The quote is not among the allowed characters, so the run stops at the closing one. Quotes
  // with nothing inside fail, because a run needs a character.
  return TakeRun(rest, [](char16_t c) { return c == u' ' || IsLocalPartChar(c); }) && Take(rest, u'"');
}

}  // namespace

bool IsValidEmailAddressW(Text text) {
  Text rest = TrimBlanks(text);
  return !text.ends_with(u'.') && TakeLocalPart(rest) && Take(rest, u'@') && TakeDomain(rest) && rest.empty();
}

bool IsValidDomainW(Text text) {
  Text rest = TrimBlanks(text);
  return TakeDomain(rest) && rest.empty();
}

bool IsValidEmailOrDomainW(Text text) {
  return IsValidEmailAddressW(text) || IsValidDomainW(text);
}

bool HasSingleAtSignW(Text text) {
  return text.size() > 2 && std::ranges::count(text, u'@') == 1 && !text.ends_with(u'@');
}

bool IsValidFileNameCharW(char16_t c) {
  return Text(u"\\/:*?\"<>|").find(c) == Text::npos;
}

bool IsValidPathCharsW(Text text) {
  return std::ranges::all_of(
      text, [](char16_t c) { return c == u'/' || c == u'\\' || c == u':' || IsValidFileNameCharW(c); });
}

bool IsValidMailboxFolder(std::u16string_view name) {
  return !name.empty() && name.find_first_of(u":*?\"<>|") == name.npos;
}

bool IsValidHostNameA(std::string_view text) {
  const auto is_alphanumeric = [](char c) { return text::IsLetter(c) || text::IsDigit(c); };
  return !text.empty() && is_alphanumeric(text.front()) && is_alphanumeric(text.back()) &&
         std::ranges::all_of(text, [&](char c) { return is_alphanumeric(c) || c == '.' || c == '-'; });
}

bool IsStorablePassword(Text password) {
  return std::ranges::all_of(password, [](char16_t c) { return c >= 33 && c <= 254; });
}

bool IsBlank(char16_t c) {
  return u_isspace(c);
}

Text TrimBlanks(Text text) {
  TakeRun(text, IsBlank);
  while (!text.empty() && IsBlank(text.back())) text.remove_suffix(1);
  return text;
}

std::vector<Text> WordsIn(Text text) {
  constexpr Text kBetween = u" \t,;";
  std::vector<Text> words;
  // For "a, b;" the words are cut at 0 to 1 and 3 to 4; the search from 4 then finds nothing.
  // Separators in a row yield no empty words.
  for (size_t from = 0; (from = text.find_first_not_of(kBetween, from)) != text.npos;) {
    const size_t to = std::min(text.find_first_of(kBetween, from), text.size());
    words.push_back(text.substr(from, to - from));
    from = to;
  }
  return words;
}

}  // namespace console
