/*
 * Changes text by lists of rules, each working on what the one before it left, so their order
 * matters. Style text is first decoded and then freed of comments, so that the patterns meet a
 * word whole even when it was written with escapes or split by a comment.
 */
#include "contentservers/htmlclean/rewriting.h"

#include "platform/text/compare.h"
#include "platform/text/hex.h"

namespace htmlclean {
namespace {

constexpr size_t kNone = std::u16string_view::npos;

struct Escape {
  size_t length = 0;  // 0 when there is none
  char16_t character = 0;
};

// Reads one to six digits behind `start`.
Escape ReadNumber(std::u16string_view text, size_t start, int base) {
  // Six digits are at most 0xFFFFFF, so the value can't overflow. The length returned counts from
  // the front of the text, prefix included: "\41" gives 4 * 16 + 1 = 65 and length 3.
  DWORD value = 0;
  size_t at = start;
  for (; at < text.size() && at < start + 6; ++at) {
    const int digit = text::HexDigit(text[at]);
    if (digit < 0 || digit >= base) break;
    value = value * base + digit;
  }
  if (at == start) return {};
  return {at, value == 0 ? u' ' : char16_t(value)};
}

// Reads "\41", "&#x41;" or "&#65;" in front of the text.
Escape ReadEscape(std::u16string_view text) {
  if (text.front() == '\\') return ReadNumber(text, 1, 16);
  if (!text.starts_with(u"&#")) return {};
  const bool hexadecimal = text.size() > 2 && text::ToLowerAscii(text[2]) == 'x';
  Escape escape = hexadecimal ? ReadNumber(text, 3, 16) : ReadNumber(text, 2, 10);
  // A reference counts just with its semicolon, which is then added to the length: "&#65;" has 5.
  if (escape.length == 0 || text.substr(escape.length, 1) != u";") return {};
  ++escape.length;
  return escape;
}

std::u16string RemoveComments(std::u16string_view style) {
  std::u16string result;
  for (size_t begin; (begin = style.find(u"/*")) != kNone;) {
    const size_t end = style.find(u"*/", begin + 2);
    if (end == kNone) break;
    result += style.substr(0, begin);
    style.remove_prefix(end + 2);
  }
  return result.append(style);
}

}  // namespace

std::u16string ApplyRules(const std::vector<Rule>& rules, std::u16string text) {
  for (const Rule& rule : rules) {
    text = rule.pattern.get().ReplaceAll(text, rule.replacement, text::Regex::Form::kSed);
  }
  return text;
}

std::u16string u_unescape(std::u16string_view text) {
  std::u16string result;
  result.reserve(text.size());
  for (size_t at = 0; at < text.size();) {
    const Escape escape = ReadEscape(text.substr(at));
    const bool stays = escape.length == 0 || escape.character == '&' || escape.character == '\\';
    // Without an escape one character is taken, or the loop would stand still.
    const size_t length = std::max<size_t>(escape.length, 1);
    if (stays) {
      result += text.substr(at, length);
    } else {
      result += escape.character;
    }
    at += length;
  }
  return result;
}

std::optional<std::u16string> RewriteStyle(const std::vector<Rule>& style_rules, std::u16string_view style) {
  if (style_rules.empty()) return std::nullopt;
  // Decoding comes first, so comment signs that were themselves written as escapes are removed
  // too.
  std::u16string result = RemoveComments(u_unescape(style));
  for (const Rule& rule : style_rules) {
    result = rule.pattern.get().ReplaceAll(result, rule.replacement, text::Regex::Form::kPerl);
  }
  return result;
}

}  // namespace htmlclean
