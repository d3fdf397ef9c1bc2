/*
 * Turns a line of text into a keyword condition and back. Reading cuts the line into quoted and
 * unquoted tokens, takes the whole line for one phrase if HasQuotation says so, and otherwise
 * builds the terms in turn, with a half-finished term that collects the joiner and NOT until its
 * word arrives. Writing quotes and escapes what the reader would otherwise split or take for an
 * operator.
 */
#include "modules/keywordcheck/condition_line.h"

#include <algorithm>
#include <optional>

#include "platform/text/compare.h"

namespace keywords {
namespace {

struct Token {
  std::u16string text;
  bool is_quoted = false;

  bool Is(std::u16string_view name) const { return !is_quoted && text::EqualNoCaseAscii(text, name); }
  bool IsOperator() const { return Is(u"and") || Is(u"or") || Is(u"not"); }
};

bool IsEscape(std::u16string_view text) {
  return text.starts_with(u"\\\"") || text.starts_with(u"\\\\");
}

std::u16string Unescaped(std::u16string_view text) {
  std::u16string plain;
  for (size_t i = 0; i < text.size(); ++i) plain += text[IsEscape(text.substr(i)) ? ++i : i];
  return plain;
}

// Each quote starts a token of the opposite kind, so the blank in "free money" does not split it.
// The empty tokens that this and repeated blanks leave are dropped at the end, and so is an empty
// pair of quotes.
std::vector<Token> Tokenize(std::u16string_view line) {
  std::vector<Token> tokens(1);
  for (size_t i = 0; i < line.size(); ++i) {
    const bool is_quoted = tokens.back().is_quoted;
    // Comes before the test for a quote, or an escaped quote would open or close a quotation.
    if (IsEscape(line.substr(i)))
      tokens.back().text += line[++i];
    else if (line[i] == '"')
      tokens.push_back({u"", !is_quoted});
    else if (line[i] == ' ' && !is_quoted)
      tokens.emplace_back();
    else
      tokens.back().text += line[i];
  }
  std::erase_if(tokens, [](const Token& token) { return token.text.empty(); });
  return tokens;
}

// The phrase has the quotes itself, as in: he said "hello"
bool HasQuotation(const std::vector<Token>& tokens) {
  const auto opens = [](const Token& left, const Token& right) { return !left.is_quoted && right.is_quoted; };
  return std::ranges::none_of(tokens, &Token::IsOperator) && std::ranges::adjacent_find(tokens, opens) != tokens.end();
}

std::u16string Quoted(std::u16string_view word) {
  constexpr std::u16string_view kReserved[] = {u"and", u"or", u"not", u"xor", u"nand", u"nor"};
  std::u16string escaped;
  for (const char16_t c : word) {
    if (c == '\\' || c == '"') escaped += '\\';
    escaped += c;
  }
  // The reader takes xor, nand and nor for plain words, but they are quoted as well.
  const bool is_reserved = std::ranges::count(kReserved, text::ToLowerAscii(word)) > 0;
  return is_reserved || word.find_first_of(u" \t,;") != word.npos ? u'"' + escaped + u'"' : escaped;
}

}  // namespace

ConditionLine ReadConditionLine(std::u16string_view line) {
  ConditionLine read;
  KeywordCondition& terms = read.condition;
  bool is_joined = false;
  KeywordTerm next;
  std::vector<Token> tokens = Tokenize(line);
  if (HasQuotation(tokens)) return {.condition = {{.word = Unescaped(text::Trim(line))}}};
  for (Token& token : tokens) {
    if (token.Is(u"and") || token.Is(u"or")) {
      read.has_stray_operator |= is_joined || terms.empty();
      is_joined = true;
      next.joiner = token.Is(u"and") ? kAnd : kOr;
    } else if (token.Is(u"not")) {
      read.has_stray_operator |= !is_joined || next.negated;
      next.negated = true;
    } else if (!token.is_quoted && !is_joined && !terms.empty()) {
      // The words free money without quotes arrive as two tokens and become one term here.
      terms.back().word += u' ' + token.text;
    } else {
      // At the start of a line, NOT spam has no AND or OR before it, so the term is stored as
      // plain spam and the NOT is reported as stray.
      next.negated &= std::exchange(is_joined, false);
      next.word = std::move(token.text);
      terms.push_back(std::exchange(next, {}));
    }
  }
  read.has_stray_operator |= is_joined;
  return read;
}

std::u16string WriteConditionLine(const KeywordCondition& condition) {
  std::u16string line;
  for (const KeywordTerm& term : condition) {
    // The first term has nothing before it to join, so its joiner and NOT are not written.
    if (&term != &condition.front())
      line.append(term.joiner == kOr ? u" OR" : u" AND").append(term.negated ? u" NOT " : u" ");
    line += Quoted(term.word);
  }
  return line;
}

}  // namespace keywords
