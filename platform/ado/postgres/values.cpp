/*
 * Turns the text that libpq delivers into Rows, and a Variant into the text that a parameter is
 * sent as. RowsOf picks a Type for each column by its Oid, once, and then hands each cell that is
 * not null to that type's reader. The readers give back a number or keep bytes in the same Rows,
 * which is why they take it as an argument. ToText is the way back and shares no state with the
 * reading.
 */
#include "platform/ado/postgres/values.h"

#include <charconv>

#include "platform/ado/ado.h"
#include "platform/com/error.h"
#include "platform/com/safearray.h"
#include "platform/text/convert.h"
#include "platform/text/date.h"
#include "platform/text/format.h"
#include "platform/text/hex.h"

namespace ado::postgres {
namespace {

// The whole text has to be used up: "12.5" is no LONGLONG, since parsing stops at the point, and a
// number that overflows gives nothing either.
template <class Number>
std::optional<Number> Parse(std::string_view text) {
  Number number;
  const std::from_chars_result end = std::from_chars(text.begin(), text.end(), number);
  return end.ec == std::errc() && end.ptr == text.end() ? std::optional(number) : std::nullopt;
}

Value ReadText(std::string_view text, Rows* rows) {
  return rows->Keep(Value::kText, text);
}

// Integers come first because a double would round many of those beyond 2^53. "12.50" becomes
// 12.5, and a numeric of 20 digits, too long for LONGLONG, a rounded double.
Value ReadNumber(std::string_view text, Rows* rows) {
  if (const auto integer = Parse<LONGLONG>(text)) return {.integer = *integer, .kind = Value::kInteger};
  if (const auto real = Parse<double>(text)) return {.real = *real, .kind = Value::kReal};
  return ReadText(text, rows);
}

Value ReadTruth(std::string_view text, Rows*) {
  return {.integer = text == "t" ? -1 : 0, .kind = Value::kInteger};
}

// "2026-12-26", and perhaps " 09:05:00" and ".25". What is no such date fails as text when its field is read.
Value ReadDate(std::string_view text, Rows* rows) {
  // A field beyond the end counts as 0, so a bare date means midnight; one that is there but is no
  // number becomes -1.
  const auto field = [&](size_t at, size_t size) {
    return at < text.size() ? Parse<int>(text.substr(at, size)).value_or(-1) : 0;
  };
  // Zeros on the right make ".25" 250 milliseconds, not 25. Digits after the third are cut off,
  // and the min keeps substr from throwing when the text is shorter.
  const std::string fraction = std::string(text.substr(std::min<size_t>(20, text.size()), 3)) + "000";
  const auto date = text::ToOleDate({field(0, 4), field(5, 2), field(8, 2), field(11, 2), field(14, 2), field(17, 2),
                                     Parse<int>(std::string_view(fraction).substr(0, 3)).value_or(-1)});
  return date ? Value{.real = *date, .kind = Value::kReal} : ReadText(text, rows);
}

// "\x", then two digits a byte.
Value ReadBytes(std::string_view text, Rows* rows) {
  const std::optional<std::string> bytes = text.starts_with("\\x") ? text::FromHex(text.substr(2)) : std::nullopt;
  if (!bytes) throw _com_error(E_FAIL, u"The server has sent bytes in an unknown form.");
  return rows->Keep(Value::kBytes, *bytes);
}

struct Type {
  Oid id;
  VARTYPE stored;
  VARTYPE computed;  // counts and sums have the types that a file gives them
  Value (*read)(std::string_view text, Rows* rows);
};
constexpr Type kTypes[] = {
    {16, VT_BOOL, VT_BOOL, ReadTruth},         // boolean
    {17, kBytesType, kBytesType, ReadBytes},   // bytea
    {20, VT_I8, VT_EMPTY, ReadNumber},         // bigint
    {21, VT_UI1, VT_EMPTY, ReadNumber},        // smallint
    {23, VT_I4, VT_I4, ReadNumber},            // integer
    {700, VT_R8, VT_R8, ReadNumber},           // real
    {701, VT_R8, VT_R8, ReadNumber},           // double precision
    {1082, VT_DATE, VT_DATE, ReadDate},        // date
    {1114, VT_DATE, VT_DATE, ReadDate},        // timestamp
    {1700, VT_DECIMAL, VT_EMPTY, ReadNumber},  // numeric
};
// Types of extensions, such as citext, end up here, as their ids differ between databases.
constexpr Type kAnyOther = {0, VT_BSTR, VT_BSTR, ReadText};

const Type& TypeOf(Oid id) {
  const Type* const type =
      std::find_if(std::begin(kTypes), std::end(kTypes), [&](const Type& t) { return t.id == id; });
  return type == std::end(kTypes) ? kAnyOther : *type;
}

template <class Number>
std::string Shortest(Number number) {
  char digits[32];
  return {digits, std::to_chars(digits, std::end(digits), number).ptr};
}

std::string DateToText(text::OleDate date) {
  const text::DateTime fields = text::FromOleDate(date);
  if (fields.month == 0) throw _com_error(kInvalidArgument, u"The date lies outside the calendar.");
  return text::Format("%04d-%02d-%02d %02d:%02d:%02d.%03d", fields.year, fields.month, fields.day, fields.hour,
                      fields.minute, fields.second, fields.millisecond);
}

}  // namespace

std::optional<std::string> ToText(const com::Variant& value) {
  if (value.vt == VT_NULL || value.vt == VT_EMPTY) return std::nullopt;
  if (value.vt == VT_BSTR) return text::ToUtf8(com::View(value.bstrVal));
  // True is -1 in a VARIANT, and as a number would go out as "-1", which PostgreSQL does not
  // accept as a boolean.
  if (value.vt == VT_BOOL) return value.boolVal ? "1" : "0";
  if (value.vt == VT_DATE) return DateToText(value.date);
  if (value.vt != kBytesType)
    return IsReal(value.vt) ? Shortest(value.As(VT_R8).dblVal) : Shortest(value.As(VT_I8).llVal);
  return "\\x" + text::ToHex(com::BytesOf(value));
}

std::unique_ptr<Rows> RowsOf(const PGresult* result, const std::string& table) {
  std::vector<Column> columns;
  std::vector<const Type*> types;
  for (int i = 0; i < PQnfields(result); ++i) {
    const Type& type = *types.emplace_back(&TypeOf(PQftype(result, i)));
    const bool is_stored = PQftable(result, i) != InvalidOid;
    // An empty table name marks a computed column, which CRecordset::ChangeAt refuses to set.
    columns.push_back({text::FromUtf8(PQfname(result, i)), is_stored ? type.stored : type.computed,
                       is_stored ? table : "", PQfname(result, i)});
  }
  if (columns.empty()) return nullptr;
  auto rows = std::make_unique<Rows>(std::move(columns), false);
  for (int row = 0; row < PQntuples(result); ++row) {
    for (int i = 0; i < int(types.size()); ++i) {
      const std::string_view text(PQgetvalue(result, row, i), PQgetlength(result, row, i));
      // libpq gives an empty string for NULL too, so only PQgetisnull tells the two apart.
      rows->Add(PQgetisnull(result, row, i) ? Value() : types[i]->read(text, rows.get()));
    }
  }
  return rows;
}

}  // namespace ado::postgres
