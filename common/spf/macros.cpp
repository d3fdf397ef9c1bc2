/*
 * Checks the macro strings of SPF records and expands them. TakePart cuts one run of plain text or
 * one macro off the front, and checks and expansion both read through it, so they agree on where a
 * macro ends. Parts are views into the caller's text, which has to outlive them. ExpandDomain
 * takes each part for a valid one, and an error in the text would throw there, so the text has to
 * pass IsDomainSpec or IsMacroString first.
 */
#include "common/spf/macros.h"

#include <charconv>

#include "platform/text/escape.h"
#include "platform/text/join.h"

namespace spf {
namespace {

constexpr std::string_view kLetters = "slodiphv";
constexpr std::string_view kDelimiters = ".-+,/_=";
constexpr size_t kLongestDomain = 253;

struct Macro {
  char letter;              // small; or the second character of "%%", "%_" and "%-"
  bool is_escaped = false;  // the letter was a capital
  size_t most_parts = SIZE_MAX;
  bool is_reversed = false;
  std::string_view delimiters = ".";
};

struct Part {
  std::string_view text;  // when it is no macro
  std::optional<Macro> macro = {};
};

bool IsVisible(char c) {
  return c > ' ' && c <= '~';
}

// Of what stands between "%{" and "}".
std::optional<Macro> ReadMacro(std::string_view text) {
  if (text.empty()) return std::nullopt;
  Macro macro = {.letter = text::ToLowerAscii(text[0]), .is_escaped = text[0] != text::ToLowerAscii(text[0])};
  if (kLetters.find(macro.letter) == kLetters.npos) return std::nullopt;
  // A number that is too large keeps all parts, as none does.
  const char* const end = std::from_chars(text.data() + 1, text.data() + text.size(), macro.most_parts).ptr;
  if (macro.most_parts == 0) return std::nullopt;
  // In "l1r-" the number ends behind the 1. In "l-" there is none, as from_chars reads no minus
  // sign into an unsigned type, and the hyphen stays a delimiter.
  text.remove_prefix(end - text.data());
  macro.is_reversed = text.starts_with('r') || text.starts_with('R');
  text.remove_prefix(macro.is_reversed);
  if (text.find_first_not_of(kDelimiters) != text.npos) return std::nullopt;
  if (!text.empty()) macro.delimiters = text;
  return macro;
}

// Takes the next part off the text. Nothing when there is an error in it.
std::optional<Part> TakePart(std::string_view* text) {
  const auto take = [&](size_t size) {
    // A size of npos takes all that is left, and a single "%" at the end comes out as one
    // character, which is no known escape.
    const std::string_view taken = text->substr(0, size);
    text->remove_prefix(taken.size());
    return taken;
  };
  if (!text->starts_with('%')) {
    const std::string_view plain = take(text->find('%'));
    return std::ranges::all_of(plain, IsVisible) ? std::optional(Part{plain}) : std::nullopt;
  }
  if (text->starts_with("%{") && text->find('}') != text->npos) {
    const std::string_view braced = take(text->find('}') + 1);
    const auto macro = ReadMacro(braced.substr(2, braced.size() - 3));
    return macro ? std::optional(Part{{}, macro}) : std::nullopt;
  }
  const std::string_view escape = take(2);
  const bool is_known = escape == "%%" || escape == "%_" || escape == "%-";
  return is_known ? std::optional(Part{{}, Macro{escape[1]}}) : std::nullopt;
}

// Letters, digits and hyphens, as in "com", but not all digits.
bool IsTopLabel(std::string_view label) {
  const auto is_letter_or_digit = [](char c) { return text::IsLetter(c) || text::IsDigit(c); };
  return !label.empty() && is_letter_or_digit(label.front()) && is_letter_or_digit(label.back()) &&
         std::ranges::all_of(label, [&](char c) { return c == '-' || is_letter_or_digit(c); }) &&
         !std::ranges::all_of(label, text::IsDigit<char>);
}

std::string Expand(const Macro& macro, const MacroValues& value_of) {
  if (macro.letter == '%') return "%";
  if (macro.letter == '_') return " ";
  if (macro.letter == '-') return "%20";
  const std::string value = value_of(macro.letter);
  std::vector<std::string_view> parts;
  // The <= gives an empty value one empty part, and a value that ends in a delimiter an empty last
  // one.
  for (size_t start = 0; start <= value.size();) {
    const size_t end = std::min(value.find_first_of(macro.delimiters, start), value.size());
    parts.push_back(std::string_view(value).substr(start, end - start));
    start = end + 1;
  }
  if (macro.is_reversed) std::ranges::reverse(parts);
  // Cutting comes after reversing, so "%{d1r}" on "example.com" keeps "example", the last of "com"
  // and "example".
  if (parts.size() > macro.most_parts) parts.erase(parts.begin(), parts.end() - macro.most_parts);
  const std::string expanded = text::Join(parts, ".");
  return macro.is_escaped ? text::PercentEncoded(expanded, "-._~") : expanded;
}

}  // namespace

bool IsMacroString(std::string_view text) {
  while (!text.empty()) {
    if (!TakePart(&text)) return false;
  }
  return true;
}

bool IsDomainSpec(std::string_view text) {
  std::optional<Part> last;
  while (!text.empty()) {
    last = TakePart(&text);
    if (!last) return false;
  }
  // An end in a macro cannot be judged before expansion and passes. Plain text needs a point
  // before its top label in the same part: "%{d}.com" passes, "%{d}com" does not.
  if (!last || last->macro) return last.has_value();
  std::string_view end = last->text;
  if (end.ends_with('.')) end.remove_suffix(1);
  return end.find('.') != end.npos && IsTopLabel(end.substr(end.rfind('.') + 1));
}

std::string ExpandDomain(std::string_view text, const MacroValues& value_of) {
  std::vector<Part> parts;
  while (!text.empty()) parts.push_back(TakePart(&text).value());
  std::string domain;
  // From the end on, for what stands too far in front is cut off anyway. Nobody needs more parts that give nothing.
  const size_t most_parts = std::min(parts.size(), kLongestDomain + 1);
  // One character more than the limit allows for the final point, which goes later: a loop that
  // stops for length has at least 255 characters, so 254 remain and the cut below takes place.
  for (size_t i = 1; i <= most_parts && domain.size() <= kLongestDomain + 1; ++i) {
    const Part& part = parts[parts.size() - i];
    domain.insert(0, part.macro ? Expand(*part.macro, value_of) : std::string(part.text));
  }
  if (domain.ends_with('.')) domain.pop_back();
  if (domain.size() > kLongestDomain) {
    // With 300 characters the search starts at index 46, where a point leaves exactly 253 behind
    // it. Without any point nothing is left of the name.
    const size_t dot = domain.find('.', domain.size() - kLongestDomain - 1);
    domain.erase(0, dot == domain.npos ? dot : dot + 1);
  }
  return domain;
}

}  // namespace spf
