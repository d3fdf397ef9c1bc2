/*
 * Copies text with the value behind each PASSWORD replaced by a fixed row of stars. FindWord finds
 * the next such word, EndOfValue finds where its value ends, and MaskPasswords copies what lies
 * between the values. The whole text is scanned even when just a part is wanted, since the word
 * that makes something a password may stand before that part.
 */
#include "modules/dirrobot/password_mask.h"

#include "modules/dirrobot/characters.h"
#include "modules/dirrobot/parser.h"
#include "platform/text/compare.h"

namespace dirrobot {
namespace {

constexpr std::u16string_view kWord = kPassword;
constexpr std::u16string_view kMask = u"*****";

size_t FindWord(std::u16string_view text, size_t from) {
  const auto is_same = [](char16_t a, char16_t b) { return text::ToLowerAscii(a) == text::ToLowerAscii(b); };
  return size_t(std::ranges::search(text.substr(from), kWord, is_same).begin() - text.begin());
}

// Another semicolon may be one of the password, whose quotes were forgotten.
bool EndsCommand(std::u16string_view rest) {
  return rest[0] == u';' && (rest.size() == 1 || IsSpace(rest[1]) || BeginsWithCommand(rest.substr(1)));
}

// A semicolon or an equals sign in front of it is a mistyped colon, and ends nothing.
size_t EndOfValue(std::u16string_view text, size_t at) {
  while (at < text.size() && (IsSpace(text[at]) || text[at] == u';' || text[at] == u'=')) ++at;
  for (bool is_quoted = false; at < text.size(); ++at) {
    // Line breaks and semicolons within quotes end nothing, so a quote that is never closed hides
    // the rest of the text.
    if (IsQuote(text[at])) is_quoted = !is_quoted;
    if (!is_quoted && (text[at] == u'\r' || text[at] == u'\n' || EndsCommand(text.substr(at)))) break;
  }
  return at;
}

}  // namespace

bool MentionsPassword(std::u16string_view text) {
  return FindWord(text, 0) < text.size();
}

std::u16string MaskPasswords(std::u16string_view text) {
  return MaskPasswords(text, text);
}

std::u16string MaskPasswords(std::u16string_view text, std::u16string_view part) {
  // An empty part need not point into the text, as with a syntax error that has no word, and the
  // subtraction below would then mean nothing.
  if (part.empty()) return {};
  const size_t part_start = size_t(part.data() - text.data()), part_end = part_start + part.size();
  const auto within_part = [&](size_t from, size_t to) {
    from = std::clamp(from, part_start, part_end);
    return text.substr(from, std::clamp(to, from, part_end) - from);
  };
  std::u16string shown;
  // In PASSWORD:x;y the parser takes y for an unknown command. Here the value runs from 9 to 12,
  // as a semicolon right before y does not end it, and the part y at 11 comes out as stars.
  for (size_t at = 0; at < part_end;) {
    size_t value = std::min(FindWord(text, at) + kWord.size(), text.size());
    while (value < text.size() && (IsSpace(text[value]) || text[value] == u':')) ++value;
    shown += within_part(at, value);
    at = EndOfValue(text, value);
    if (!within_part(value, at).empty()) shown += kMask;
  }
  return shown;
}

}  // namespace dirrobot
