/*
 * Finds a row's id and table, and copies texts and bytes into the buffer that the rows own.
 */
#include "platform/ado/rows.h"

namespace ado {

// The id stands behind the last column, at `width_ - 1`.
std::optional<LONGLONG> Rows::RowId(size_t row) const {
  if (!has_row_ids() || At(row, width_ - 1).kind != Value::kInteger) return std::nullopt;
  return At(row, width_ - 1).integer;
}

std::string_view Rows::Table() const {
  for (const Column& column : columns_) {
    if (!column.table.empty()) return column.table;
  }
  return {};
}

// A copy stays even when its value is replaced, as the buffer frees memory only as a whole.
Value Rows::Keep(Value::Kind kind, std::string_view data) {
  char* const copy = static_cast<char*>(data_.allocate(data.size(), 1));
  data.copy(copy, data.size());
  return {.data = copy, .size = ULONG(data.size()), .kind = kind};
}

}  // namespace ado
