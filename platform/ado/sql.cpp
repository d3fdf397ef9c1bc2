/*
 * Turns a caller's statement into SQL that SQLite takes. ToSqlite makes UTF-8 of it, strips its
 * end, and either selects everything from a table whose name stands alone or hands the text to
 * TopToLimit. WithRowId is a separate step that adds the row's id to a query's columns. Both
 * searches for keywords go through TakeToken, so a word in quotes, square brackets or a comment is
 * not mistaken for one. Tokens are views whose addresses serve as offsets, so the text must stay
 * in place while it is scanned.
 */
#include "platform/ado/sql.h"

#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace ado {
namespace {

// Bytes from 0x80 on belong to longer UTF-8 characters and count as letters, so that Müller is one
// word.
bool IsWordCharacter(char c) {
  return text::IsLetter(c) || text::IsDigit(c) || c == '_' || static_cast<BYTE>(c) >= 0x80;
}

// What is one piece, whatever stands in it.
constexpr std::pair<std::string_view, std::string_view> kEnclosed[] = {{"'", "'"}, {"\"", "\""}, {"`", "`"},
                                                                       {"[", "]"}, {"--", "\n"}, {"/*", "*/"}};

// Takes a word, something enclosed or a single character from the front, with the blanks before it. "" at the end.
std::string_view TakeToken(std::string_view* sql) {
  while (!sql->empty() && text::IsSpace(sql->front())) sql->remove_prefix(1);
  // At least one character is taken unless the text is empty, so that loops waiting for an empty
  // token end.
  size_t size = std::min<size_t>(sql->size(), 1);
  while (size < sql->size() && IsWordCharacter((*sql)[size - 1]) && IsWordCharacter((*sql)[size])) ++size;
  for (const auto& [open, close] : kEnclosed) {
    if (!sql->starts_with(open)) continue;
    const size_t end = sql->find(close, open.size());
    size = end == std::string_view::npos ? sql->size() : end + close.size();
  }
  const std::string_view token = sql->substr(0, size);
  sql->remove_prefix(size);
  return token;
}

bool IsWord(std::string_view token, std::string_view word) {
  return text::EqualNoCaseAscii(token, word);
}

std::string_view WithoutEnd(std::string_view sql) {
  while (!sql.empty() && (text::IsSpace(sql.back()) || sql.back() == ';')) sql.remove_suffix(1);
  return sql;
}

// Up to the bracket that closes around it; npos when a UNION comes first.
size_t SizeOfQuery(std::string_view sql) {
  std::string_view rest = sql;
  int depth = 0;
  for (std::string_view token; !(token = TakeToken(&rest)).empty();) {
    if (token == "(") ++depth;
    if (token == ")" && --depth < 0) return token.data() - sql.data();
    if (depth == 0 && IsWord(token, "UNION")) return std::string_view::npos;
  }
  return sql.size();
}

// "SELECT TOP 5 ..." becomes "SELECT ... LIMIT 5", also in brackets. A side of a UNION cannot have a limit, and stays.
std::string TopToLimit(std::string_view sql) {
  std::string_view rest = sql, before;
  for (std::string_view token; !(token = TakeToken(&rest)).empty(); before = token) {
    if (IsWord(token, "UNION")) break;
    if (!IsWord(token, "TOP") || !(IsWord(before, "SELECT") || IsWord(before, "DISTINCT"))) continue;
    std::string_view behind = rest;
    const std::string_view count = TakeToken(&behind);
    if (count.empty() || !std::all_of(count.begin(), count.end(), text::IsDigit<char>)) continue;
    // The limit goes behind the query it belongs to: in "(SELECT TOP 5 a FROM t) x" that is before
    // the bracket. Both remaining parts are searched for further TOPs. The line break keeps LIMIT
    // out of a -- comment at the query's end.
    const size_t size = SizeOfQuery(behind);
    if (size == std::string_view::npos) break;
    return std::string(sql.data(), token.data()) + TopToLimit(behind.substr(0, size)) + "\nLIMIT " +
           std::string(count) + TopToLimit(behind.substr(size));
  }
  return std::string(sql);
}

}  // namespace

std::string ToSqlite(std::u16string_view source) {
  const std::string utf8 = text::ToUtf8(source);
  const std::string_view sql = text::Trim(WithoutEnd(utf8));
  const bool is_name = !sql.empty() && std::all_of(sql.begin(), sql.end(), IsWordCharacter);
  return is_name ? "SELECT * FROM " + Quote(sql) : TopToLimit(sql);
}

std::string Quote(std::string_view name) {
  std::string quoted = "\"";
  for (const char c : name) quoted.append(c == '"' ? 2 : 1, c);
  return quoted + '"';
}

std::string WithRowId(std::string_view query) {
  std::string_view rest = query;
  if (!IsWord(TakeToken(&rest), "SELECT")) return {};
  size_t from = std::string_view::npos;
  int depth = 0;
  for (std::string_view token = TakeToken(&rest); !token.empty(); token = TakeToken(&rest)) {
    if (token == "(") ++depth;
    if (token == ")") --depth;
    if (depth > 0) continue;
    // With these, a row of the result can stand for several rows of a table, so it has no single
    // id.
    if (IsWord(token, "DISTINCT") || IsWord(token, "GROUP") || IsWord(token, "UNION")) return {};
    if (IsWord(token, "FROM")) from = token.data() - query.data();
  }
  if (from == std::string_view::npos) return {};
  // "SELECT a FROM t" becomes "SELECT a , _rowid_ FROM t".
  return std::string(query.substr(0, from)) + ", _rowid_ " + std::string(query.substr(from));
}

}  // namespace ado
