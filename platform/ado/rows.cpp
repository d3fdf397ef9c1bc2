#include "platform/ado/rows.h"

#include "platform/system/sqlite.h"
#include "platform/text/convert.h"

namespace ado {

// The first step comes first: it prepares the statement anew, with other columns, when a table has changed.
Rows::Rows(sqlite3_stmt* statement, bool row_ids) {
  int result = sqlite3_step(statement);
  if (result != SQLITE_ROW && result != SQLITE_DONE) throw sqlite::Error(sqlite3_db_handle(statement));
  width_ = sqlite3_column_count(statement);
  for (int i = 0; i < int(width_ - row_ids); ++i) {
    columns_.push_back({text::FromUtf8(sqlite3_column_name(statement, i)),
                        TypeOfColumn(text::View(sqlite3_column_decltype(statement, i))),
                        std::string(text::View(sqlite3_column_table_name(statement, i))),
                        std::string(text::View(sqlite3_column_origin_name(statement, i)))});
  }
  for (; result == SQLITE_ROW; result = sqlite3_step(statement)) {
    for (int i = 0; i < int(width_); ++i) values_.push_back(Keep(statement, i));
  }
  if (result != SQLITE_DONE) throw sqlite::Error(sqlite3_db_handle(statement));
}

std::optional<LONGLONG> Rows::RowId(size_t row) const {
  if (!has_row_ids() || At(row, width_ - 1).kind != Value::kInteger) return std::nullopt;
  return At(row, width_ - 1).integer;
}

Value Rows::Keep(sqlite3_stmt* statement, int column) {
  Value value;
  const void* data = nullptr;
  switch (sqlite3_column_type(statement, column)) {
    case SQLITE_INTEGER:
      value.kind = Value::kInteger;
      value.integer = sqlite3_column_int64(statement, column);
      return value;
    case SQLITE_FLOAT:
      value.kind = Value::kReal;
      value.real = sqlite3_column_double(statement, column);
      return value;
    case SQLITE_TEXT:
      value.kind = Value::kText;
      data = sqlite3_column_text(statement, column);
      break;
    case SQLITE_BLOB:
      value.kind = Value::kBytes;
      data = sqlite3_column_blob(statement, column);
      break;
    default:
      return value;
  }
  value.size = sqlite3_column_bytes(statement, column);
  char* const copy = static_cast<char*>(data_.allocate(value.size, 1));
  if (value.size > 0) std::memcpy(copy, data, value.size);
  value.data = copy;
  return value;
}

}  // namespace ado
