// The rows of a recordset, whole in memory: 16 bytes a value, and the texts as the database has them.
#pragma once

#include <memory_resource>
#include <string>
#include <string_view>
#include <vector>

#include "platform/ado/value.h"

namespace ado {

struct Column {
  std::u16string name;
  VARTYPE type;          // see TypeOfColumn
  std::string table;     // where it is stored; "" for a computed one
  std::string in_table;  // its name there
};

class Rows {
 public:
  // Runs the statement to its end. With `row_ids` its last column holds the ids of the rows and isn't shown.
  Rows(sqlite3_stmt* statement, bool row_ids);

  const std::vector<Column>& columns() const { return columns_; }
  size_t size() const { return values_.size() / width_; }
  const Value& At(size_t row, size_t column) const { return values_[row * width_ + column]; }
  bool has_row_ids() const { return width_ > columns_.size(); }
  // Nothing when the row can't be told apart in its table.
  std::optional<LONGLONG> RowId(size_t row) const;

  // A value of the statement's current row, kept as long as these rows.
  Value Keep(sqlite3_stmt* statement, int column);
  // `row` has a value for each column, and then the row's id.
  void Append(const std::vector<Value>& row) { values_.insert(values_.end(), row.begin(), row.end()); }
  void Replace(size_t row, size_t column, const Value& value) { values_[row * width_ + column] = value; }

 private:
  std::vector<Column> columns_;
  size_t width_;
  std::vector<Value> values_;  // row after row
  std::pmr::monotonic_buffer_resource data_;
};

}  // namespace ado
