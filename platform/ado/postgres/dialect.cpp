/*
 * Sorts out the simple requests first: procedure calls, settings, bare names and DROP PROCEDURE
 * each get their statement directly. Whatever is left goes through Translation, which edits the
 * tokens in place and may add values of its own. Its steps therefore have an order: the caller's
 * parameters are numbered and counted before a rewritten LIKE appends another one.
 */
#include "platform/ado/postgres/dialect.h"

#include "platform/ado/like_pattern.h"
#include "platform/ado/postgres/values.h"
#include "platform/ado/sql.h"
#include "platform/ado/sql_text.h"
#include "platform/com/error.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace ado::postgres {
namespace {

constexpr char kDatabases[] =
    "SELECT datname AS \"DATABASE_NAME\" FROM pg_database WHERE datallowconn AND NOT datistemplate ORDER BY 1";

std::string PlaceOf(size_t parameter) {
  return "$" + std::to_string(parameter + 1);
}

class Translation {
 public:
  Translation(SqlText sql, Parameters parameters) : sql_(std::move(sql)), parameters_(std::move(parameters)) {}

  Statement Result() {
    NumberParameters();
    sql_.TopToLimit();
    MakeSidesOfUnionDistinct();
    for (size_t at = 0; at < sql_.size(); ++at) {
      // The server folds unquoted names to lower case but takes quoted ones literally, so a
      // bracketed name has to be lowered to mean the same.
      if (sql_[at].starts_with('[')) sql_.Replace(at, at, Quote(text::ToLowerAscii(sql_.NameAt(at))));
      if (sql_.Is(at, "[date]")) NumberToTimestamp(at + 1);
      if (sql_.Is(at, "LIKE")) RewriteLike(at);
    }
    return {sql_.Text(), std::move(parameters_)};
  }

 private:
  // One value for each name, in the order of their first appearance, and for each "?".
  void NumberParameters() {
    std::vector<std::string> names;
    for (size_t at = 0; at < sql_.size(); ++at) {
      const bool is_named = sql_[at] == "@" && at + 1 < sql_.size();
      if (!is_named && sql_[at] != "?") continue;
      const std::string name = is_named ? text::ToLowerAscii(sql_[at + 1]) : "";
      auto known = is_named ? std::find(names.begin(), names.end(), name) : names.end();
      // A "?" is entered with an empty name and never looked up, so each gets a value of its own.
      // "@a, ?, @A" becomes "$1, $2, $1" and needs two values.
      if (known == names.end()) known = names.insert(known, name);
      sql_.Replace(at, at + is_named, PlaceOf(known - names.begin()));
    }
    if (names.size() != parameters_.size()) {
      throw _com_error(kInvalidArgument, u"The number of values is not that of the statement's parameters.");
    }
  }

  // The server would otherwise sort all rows of all sides together.
  void MakeSidesOfUnionDistinct() {
    std::vector<size_t> sides = {0};
    // Behind UNION ALL the side starts with ALL and not SELECT, which leaves the whole statement
    // as it is. A plain UNION drops duplicates anyway, so DISTINCT on its sides doesn't change the
    // result.
    for (size_t at; sql_.Is(at = sql_.FindOnLevel(sides.back(), {"UNION"}), "UNION");) sides.push_back(at + 1);
    const auto is_select = [&](size_t side) { return sql_.Is(side, "SELECT"); };
    if (sides.size() == 1 || !std::all_of(sides.begin(), sides.end(), is_select)) return;
    for (const size_t side : sides) {
      if (!sql_.Is(side + 1, "DISTINCT")) sql_.AddBehind(side, " DISTINCT");
    }
  }

  // Such a number counts the days since 1900.
  void NumberToTimestamp(size_t comparison) {
    size_t first = comparison;
    while (sql_[first] == "<" || sql_[first] == "=" || sql_[first] == ">") ++first;
    const size_t number = sql_[first] == "-" ? first + 1 : first;
    // Without a comparison sign or a plain number behind it, the column stays untouched. "> 2"
    // becomes a comparison with 3 January 1900, and "> -1" one with 31 December 1899.
    if (first == comparison || !sql_.IsNumber(number)) return;
    sql_.Replace(first, number,
                 "(timestamp '1900-01-01' + " + std::string(sql_.Span(first, number)) + " * interval '1 day')");
  }

  // The server's own LIKE knows no sets, takes a backslash for an escape, and minds case after RTRIM.
  void RewriteLike(size_t like) {
    const std::optional<std::string> literal = sql_.LiteralAt(like + 1);
    // A literal that is continued by "||" is only a part of the pattern, so it can't be translated
    // here.
    if (!literal || sql_[like + 2] == "|") return;
    const LikePattern pattern(text::FromUtf8(*literal));
    const std::optional<std::u16string> only_text = pattern.OnlyText();
    const std::optional<size_t> rtrim = sql_.RtrimBefore(like);
    const auto is_ascii = [](char16_t unit) { return unit < 0x80; };
    // Only for ASCII, because ToLowerAscii leaves other letters alone while the server's lower()
    // may change them. RTRIM(x) LIKE 'Ab' becomes lower(rtrim(x)) = $1 with the value "ab"; the
    // bracket opened here is closed by the next replacement.
    if (rtrim && only_text && std::all_of(only_text->begin(), only_text->end(), is_ascii)) {
      sql_.Replace(*rtrim, *rtrim, "lower(rtrim");
      sql_.Replace(like, like + 1, ") = " + AddParameter(text::ToLowerAscii(text::ToUtf8(*only_text))));
    } else {
      // The NOT is replaced together with the LIKE, since "!~" already contains it.
      const bool is_negated = sql_.Is(like - 1, "NOT");
      sql_.Replace(like - is_negated, like + 1, (is_negated ? "!~ " : "~ ") + AddParameter(pattern.AsExpression()));
    }
  }

  std::string AddParameter(std::string value) {
    parameters_.emplace_back(std::move(value));
    return PlaceOf(parameters_.size() - 1);
  }

  SqlText sql_;
  Parameters parameters_;
};

}  // namespace

Statement ToPostgres(const Request& request) {
  Parameters parameters;
  for (const com::Variant& value : request.values) parameters.push_back(ToText(value));
  if (request.kind == Request::kProcedure) {
    std::string places;
    for (size_t i = 0; i < parameters.size(); ++i) AddToList(&places, PlaceOf(i));
    return {"SELECT * FROM " + Quote(request.text) + "(" + places + ")", std::move(parameters)};
  }
  SqlText sql(request.text);
  // An empty statement tells the provider that there is nothing to send.
  if (sql.IsSetting()) return {};
  if (sql.IsName())
    return {sql.Is(0, "sp_databases") ? kDatabases : "SELECT * FROM " + Quote(text::ToLowerAscii(sql[0]))};
  if (sql.size() == 3 && sql.Is(0, "DROP") && sql.Is(1, "PROCEDURE")) return {"DROP FUNCTION " + Quote(sql.NameAt(2))};
  return Translation(std::move(sql), std::move(parameters)).Result();
}

}  // namespace ado::postgres
