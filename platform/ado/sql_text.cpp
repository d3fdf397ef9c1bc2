/*
 * Splits a statement into tokens once, then records changes by token number and puts them in when
 * Text builds the result. Replace and TopToLimit leave the tokens alone, so places found earlier
 * stay valid through later changes. The tokens are views into the caller's statement, and Text
 * also copies what lies between them, so blanks and comments there come out as they were written.
 */
#include "platform/ado/sql_text.h"

#include "platform/ado/sql.h"
#include "platform/text/compare.h"
#include "platform/text/escape.h"

namespace ado {
namespace {

bool IsWordCharacter(char c) {
  return text::IsLetter(c) || text::IsDigit(c) || c == '_' || static_cast<BYTE>(c) >= 0x80;
}

// What is one piece, whatever stands in it. Where both ends are alike, a doubled one stands for itself.
constexpr std::pair<std::string_view, std::string_view> kEnclosed[] = {{"'", "'"}, {"\"", "\""}, {"`", "`"},
                                                                       {"[", "]"}, {"--", "\n"}, {"/*", "*/"}};

// Needs a text that is not empty. A number takes its dots along, so 1.5 is one token while t.a is
// three. An opening sign that is never closed takes the rest of the text.
size_t SizeOfToken(std::string_view sql) {
  if (IsWordCharacter(sql.front())) {
    const bool is_number = text::IsDigit(sql.front());
    const auto belongs = [&](char c) { return IsWordCharacter(c) || (is_number && c == '.'); };
    return std::find_if_not(sql.begin(), sql.end(), belongs) - sql.begin();
  }
  for (const auto& [open, close] : kEnclosed) {
    if (!sql.starts_with(open)) continue;
    // In 'it''s' the quote after "it" has another right behind it, so the search goes on past both
    // and ends at the last one.
    size_t end = sql.find(close, open.size());
    while (open == close && end != sql.npos && sql.substr(end + 1).starts_with(close)) end = sql.find(close, end + 2);
    return end == sql.npos ? sql.size() : end + close.size();
  }
  return 1;
}

// Drops the first and last character and steps over the second of two doubled quotes: 'it''s'
// gives it's. A [ within square brackets is an ordinary character and is not skipped in pairs.
std::string Inside(std::string_view token) {
  std::string inside;
  for (size_t at = 1; at + 1 < token.size(); at += token[at] == token.front() && token[at] != '[' ? 2 : 1) {
    inside += token[at];
  }
  return inside;
}

}  // namespace

std::string Quote(std::string_view name) {
  return '"' + text::Doubled(name, "\"") + '"';
}

SqlText::SqlText(std::string_view rest) {
  while (!(rest = text::Trim(rest)).empty()) {
    const std::string_view token = rest.substr(0, SizeOfToken(rest));
    if (!token.starts_with("--") && !token.starts_with("/*")) tokens_.push_back(token);
    rest.remove_prefix(token.size());
  }
  while (Is(size() - 1, ";")) tokens_.pop_back();
}

// Places outside the statement read as an empty token, also when a subtraction below zero wraps
// around. Callers here count on that and look before the first token without a check.
bool SqlText::Is(size_t at, std::string_view word) const {
  return text::EqualNoCaseAscii((*this)[at], word);
}

bool SqlText::IsNumber(size_t at) const {
  return at < size() && text::IsDigit(tokens_[at].front());
}

bool SqlText::IsName() const {
  return size() == 1 && IsWordCharacter(tokens_[0].front());
}

bool SqlText::IsSetting() const {
  return size() == 3 && Is(0, "SET") && (Is(1, "NOCOUNT") || Is(1, "ARITHABORT"));
}

std::string SqlText::NameAt(size_t at) const {
  const std::string_view token = (*this)[at];
  return token.starts_with('[') || token.starts_with('"') ? Inside(token) : std::string(token);
}

std::optional<std::string> SqlText::LiteralAt(size_t at) const {
  const std::string_view token = (*this)[at];
  // An odd number of quotes means that the text is never closed, since doubled ones come in pairs.
  if (!token.starts_with('\'') || std::count(token.begin(), token.end(), '\'') % 2 != 0) return std::nullopt;
  return Inside(token);
}

std::string_view SqlText::Span(size_t first, size_t last) const {
  return {tokens_[first].begin(), tokens_[last].end()};
}

size_t SqlText::FindOnLevel(size_t at, std::initializer_list<std::string_view> words) const {
  for (int depth = 0; at < size(); ++at) {
    if (tokens_[at] == "(") ++depth;
    if (tokens_[at] == ")" && --depth < 0) break;
    if (depth == 0 && std::any_of(words.begin(), words.end(), [&](auto word) { return Is(at, word); })) break;
  }
  return at;
}

std::optional<size_t> SqlText::RtrimBefore(size_t like) const {
  for (const size_t name_size : {1, 3}) {  // column, or table.column
    // RTRIM, the two brackets and the name stand before LIKE: with a plain column RTRIM is four
    // places back, with table.column six.
    const size_t start = like - name_size - 3;
    if (Is(start, "RTRIM") && Is(start + 1, "(") && Is(like - 1, ")")) return start;
  }
  return std::nullopt;
}

void SqlText::Replace(size_t first, size_t last, std::string text) {
  replacements_[first] = {last, std::move(text)};
}

// From the end, so that an inner query's limit comes first where two end at one token.
void SqlText::TopToLimit() {
  for (size_t top = size(); top-- > 0;) {
    if (!Is(top, "TOP") || !IsNumber(top + 1)) continue;
    const size_t select = top - (Is(top - 1, "DISTINCT") ? 2 : 1);
    const size_t end = FindOnLevel(top, {"UNION"});
    // Either side of a UNION is left alone: the left one is followed by the word, the right one
    // comes after UNION or ALL.
    if (!Is(select, "SELECT") || Is(end, "UNION") || Is(select - 1, "UNION") || Is(select - 1, "ALL")) continue;
    Replace(top, top + 1, "");
    AddBehind(end - 1, " LIMIT " + std::string(tokens_[top + 1]));
  }
}

std::string SqlText::Text() const {
  std::string sql;
  for (size_t at = 0; at < size(); ++at) {
    if (at > 0) sql.append(tokens_[at - 1].end(), tokens_[at].begin());
    const auto replacement = replacements_.find(at);
    sql += replacement == replacements_.end() ? tokens_[at] : replacement->second.text;
    // Goes on behind the last replaced token, so text added there still follows. "SELECT TOP 5 a
    // FROM t" loses TOP and 5 and gets LIMIT 5 behind t.
    if (replacement != replacements_.end()) at = replacement->second.last;
    if (const auto added = added_.find(at); added != added_.end()) sql += added->second;
  }
  return sql;
}

}  // namespace ado
