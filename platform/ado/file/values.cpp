/*
 * Carries values between VARIANTs, SQLite statements and Rows. On the way in, BindParameters
 * assigns values to parameters and Bind chooses the storage form by the VARIANT's type. On the way
 * out, ColumnsOf describes the result, Step moves to a row and Keep takes over its values one by
 * one. Failures of SQLite go through Fail, which turns the connection's last error into an
 * exception.
 */
#include "platform/ado/file/values.h"

#include "platform/ado/ado.h"
#include "platform/ado/locked_error.h"
#include "platform/ado/sql.h"
#include "platform/com/error.h"
#include "platform/com/safearray.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace ado {
namespace {

struct Declaration {
  std::string_view name;
  VARTYPE type;
  LONG indicator;
};
constexpr Declaration kDeclarations[] = {
    {"LONG", VT_I4, 3},           {"INTEGER", VT_I4, 3},      {"SHORT", VT_I2, 2},      {"BYTE", VT_UI1, 17},
    {"YESNO", VT_BOOL, 11},       {"BIGINT", VT_I8, 20},      {"DOUBLE", VT_R8, 5},     {"CURRENCY", VT_CY, 6},
    {"TEXT", VT_BSTR, 130},       {"LONGTEXT", VT_BSTR, 130}, {"DATETIME", VT_DATE, 7}, {"LONGBINARY", kBytesType, 128},
    {"DECIMAL", VT_DECIMAL, 131},
};
// The answer for an empty or unknown declaration, so a look-up never fails.
constexpr Declaration kAnyValue = {"", VT_EMPTY, 12};

const Declaration& Find(std::string_view declaration) {
  // A length or precision does not matter: "TEXT(50)" is looked up as "TEXT". The whole remaining
  // name must match, so "DOUBLE PRECISION" is unknown.
  const std::string_view name = text::Trim(declaration.substr(0, declaration.find('(')));
  for (const Declaration& known : kDeclarations) {
    if (text::EqualNoCaseAscii(name, known.name)) return known;
  }
  return kAnyValue;
}

}  // namespace

VARTYPE TypeOfColumn(std::string_view declaration) {
  return Find(declaration).type;
}

LONG IndicatorOfColumn(std::string_view declaration) {
  return Find(declaration).indicator;
}

void Fail(sqlite3* database) {
  // Code and message belong to the last call on this connection, so nothing else may use it
  // between the failure and this point.
  const int code = sqlite3_errcode(database);
  const std::u16string why = text::FromUtf8(sqlite3_errmsg(database));
  // A lock held by others gets a type of its own, so that callers can tell it from a bad
  // statement.
  if (code == SQLITE_BUSY) throw LockedError(why);
  throw _com_error(code == SQLITE_ERROR ? kBadStatement : E_FAIL, why);
}

bool Step(sqlite3_stmt* statement) {
  const int result = sqlite3_step(statement);
  if (result != SQLITE_ROW && result != SQLITE_DONE) Fail(sqlite3_db_handle(statement));
  return result == SQLITE_ROW;
}

void Bind(sqlite3_stmt* statement, int index, const VARIANT& value) {
  int result;
  if (value.vt == VT_NULL || value.vt == VT_EMPTY) {
    result = sqlite3_bind_null(statement, index);
  } else if (value.vt == VT_BSTR) {
    const std::string text = text::ToUtf8(com::View(value.bstrVal));
    // SQLITE_TRANSIENT makes SQLite take a copy, which it needs because the local string ends with
    // this block, long before the statement runs.
    result = sqlite3_bind_text64(statement, index, text.data(), text.size(), SQLITE_TRANSIENT, SQLITE_UTF8);
  } else if (value.vt == kBytesType) {
    const std::string bytes = com::BytesOf(value);
    result = sqlite3_bind_blob64(statement, index, bytes.data(), bytes.size(), SQLITE_TRANSIENT);
  } else if (IsReal(value.vt)) {
    result = sqlite3_bind_double(statement, index, com::Variant(value).As(VT_R8).dblVal);
  } else {
    result = sqlite3_bind_int64(statement, index, com::Variant(value).As(VT_I8).llVal);
  }
  if (result != SQLITE_OK) Fail(sqlite3_db_handle(statement));
}

// For "a = @x AND b = ? AND c = @X" the three parameters take values 0, 1 and 0: names are
// compared without case, and each "?" counts as new. Two values are then expected.
void BindParameters(sqlite3_stmt* statement, const std::vector<com::Variant>& values) {
  std::vector<std::string> names;
  for (int i = 1; i <= sqlite3_bind_parameter_count(statement); ++i) {
    const std::string name = text::ToLowerAscii(text::View(sqlite3_bind_parameter_name(statement, i)));
    auto known = name.empty() ? names.end() : std::find(names.begin(), names.end(), name);
    if (known == names.end()) known = names.insert(known, name);
    const size_t value = known - names.begin();
    // With too few values the rest stay unbound for the moment; the comparison after the loop
    // reports it.
    if (value < values.size()) Bind(statement, i, values[value]);
  }
  if (names.size() != values.size()) {
    throw _com_error(kInvalidArgument, u"The number of values is not that of the statement's parameters.");
  }
}

std::vector<Column> ColumnsOf(sqlite3_stmt* statement) {
  std::vector<Column> columns;
  for (int i = 0; i < sqlite3_column_count(statement); ++i) {
    Column& column = columns.emplace_back(Column{text::FromUtf8(sqlite3_column_name(statement, i)),
                                                 TypeOfColumn(text::View(sqlite3_column_decltype(statement, i)))});
    // An expression has no table, and its column keeps both fields empty, by which Insert
    // recognizes it. The table is stored quoted, ready for SQL, the column's own name bare.
    if (const char* table = sqlite3_column_table_name(statement, i)) {
      column.table = Quote(table);
      column.in_table = text::View(sqlite3_column_origin_name(statement, i));
    }
  }
  return columns;
}

Value Keep(sqlite3_stmt* statement, int column, Rows* rows) {
  const auto with_size = [&](const void* data) {
    // The size is asked for only after the caller has fetched the pointer, because fetching may
    // convert the value and change its length.
    return std::string_view(static_cast<const char*>(data), sqlite3_column_bytes(statement, column));
  };
  switch (sqlite3_column_type(statement, column)) {
    case SQLITE_INTEGER:
      return {.integer = sqlite3_column_int64(statement, column), .kind = Value::kInteger};
    case SQLITE_FLOAT:
      return {.real = sqlite3_column_double(statement, column), .kind = Value::kReal};
    case SQLITE_TEXT:
      // SQLite's pointer is good only until the next step or reset, so the bytes are handed to the
      // rows, which outlast the statement's current row.
      return rows->Keep(Value::kText, with_size(sqlite3_column_text(statement, column)));
    case SQLITE_BLOB:
      return rows->Keep(Value::kBytes, with_size(sqlite3_column_blob(statement, column)));
    default:
      // NULL becomes a default Value.
      return {};
  }
}

}  // namespace ado
