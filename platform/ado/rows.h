// The rows of a recordset, whole in memory: 16 bytes a value, and the texts as the database has them.
#pragma once

#include <memory_resource>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/ado/value.h"

namespace ado {

struct Column {
  std::u16string name;
  VARTYPE type;               // in which its values are read and written
  std::string table = {};     // where it is stored, as SQL writes that; "" for a computed one
  std::string in_table = {};  // its name there
};

class Rows {
 public:
  // With `row_ids` each row has one more value, its id, which isn't shown.
  Rows(std::vector<Column> columns, bool row_ids) : columns_(std::move(columns)), width_(columns_.size() + row_ids) {}

  const std::vector<Column>& columns() const { return columns_; }
  size_t size() const { return values_.size() / width_; }
  const Value& At(size_t row, size_t column) const { return values_[row * width_ + column]; }
  bool has_row_ids() const { return width_ > columns_.size(); }
  // Nothing when the row can't be told apart in its table.
  std::optional<LONGLONG> RowId(size_t row) const;
  std::string_view Table() const;  // of the first column that has one

  // Text or bytes, copied to last as long as these rows.
  Value Keep(Value::Kind kind, std::string_view data);
  void Add(const Value& value) { values_.push_back(value); }  // row after row
  void Replace(size_t row, size_t column, const Value& value) { values_[row * width_ + column] = value; }

 private:
  const std::vector<Column> columns_;
  const size_t width_;
  std::vector<Value> values_;
  std::pmr::monotonic_buffer_resource data_;
};

}  // namespace ado
