/*
 * Rewrites statements token by token into SQLite's syntax. ToSqlite turns a bare table name into a
 * query, and otherwise replaces operators and LIKEs in place. WithRowId changes the column list of
 * a query, so that its rows can be found again by id.
 */
#include "platform/ado/file/dialect.h"

#include "platform/ado/like_pattern.h"
#include "platform/ado/sql.h"
#include "platform/text/convert.h"
#include "platform/text/escape.h"

namespace ado {
namespace {

// An index can serve an equality, and never a LIKE.
void LikeToEquality(SqlText* sql, size_t like) {
  const std::optional<std::string> pattern = sql->LiteralAt(like + 1);
  // A pattern that "||" continues isn't complete here, so it can't be judged.
  if (!pattern || !sql->RtrimBefore(like) || sql->Is(like + 2, "|")) return;
  const std::optional<std::u16string> only_text = LikePattern(text::FromUtf8(*pattern)).OnlyText();
  if (!only_text) return;
  // LIKE 'abc' becomes COLLATE NOCASE = 'abc', which still ignores case.
  sql->Replace(like, like + 1, "COLLATE NOCASE = '" + text::Doubled(text::ToUtf8(*only_text), "'") + "'");
}

}  // namespace

std::string ToSqlite(SqlText sql) {
  if (sql.IsName()) return "SELECT * FROM " + Quote(sql[0]);
  sql.TopToLimit();
  for (size_t at = 0; at < sql.size(); ++at) {
    const auto follows_value = [&] { return sql.IsNumber(at - 1) || sql[at - 1] == ")" || sql[at - 1].ends_with(']'); };
    if (sql[at] == "\\") sql.Replace(at, at, "/");
    // Only behind a value is MOD taken for the operator; elsewhere, as in SELECT MOD, it may be a
    // name.
    if (sql.Is(at, "MOD") && follows_value()) sql.Replace(at, at, "%");
    if (sql.Is(at, "LIKE")) LikeToEquality(&sql, at);
  }
  return sql.Text();
}

std::string WithRowId(std::string_view query, std::string_view columns) {
  SqlText sql(query);
  const size_t from = sql.FindOnLevel(0, {"FROM"});
  if (!sql.Is(0, "SELECT") || !sql.Is(from, "FROM")) return {};
  if (sql.FindOnLevel(0, {"DISTINCT", "GROUP", "UNION"}) < sql.size()) return {};
  if (!columns.empty()) sql.Replace(1, from - 1, std::string(columns));
  // Last, so that the other columns keep their numbers: SELECT a FROM t becomes SELECT a, _rowid_
  // FROM t.
  sql.AddBehind(from - 1, ", _rowid_ ");
  return sql.Text();
}

}  // namespace ado
