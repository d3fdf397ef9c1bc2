/*
 * Keeps a position in a table and turns moves, seeks and edits into SQL statements built around
 * it. The position is row_, key_ and place_ together: Find puts the cursor on a row, while the
 * other methods set a place beside one. OrderBy prepares the parts in order_ that Find joins with
 * a condition, and key_ must have one entry for each column of that order. An index has to be set
 * before Seek, and an edit runs through PrepareUpdate, SetColumn and Update, which ends in Insert
 * or Replace.
 */
#include "platform/ese/cursor.h"

#include "platform/ese/failure.h"
#include "platform/ese/schema.h"
#include "platform/text/join.h"

namespace ese {

Cursor::Cursor(std::shared_ptr<Connection> connection, std::string_view table)
    : connection_(std::move(connection)), table_(table), quoted_table_(Quote(table)) {
  CheckTable(*connection_, table_);
  ReadColumns();
  order_ = OrderBy({}, "");
}

const std::vector<JET_COLUMNINFO>& Cursor::ReadColumns() {
  return columns_ = ese::ReadColumns(*connection_, table_);
}

JET_COLUMNID Cursor::AddColumn(std::string_view name, const JET_COLUMNDEF& definition) {
  ese::AddColumn(*connection_, table_, name, definition);
  // A new column comes last in the table, so the last entry of the fresh list is the one just
  // added.
  return ReadColumns().back().id;
}

void Cursor::CreateIndex(std::string_view name, std::span<const std::string_view> columns) {
  ese::CreateIndex(*connection_, table_, name, columns);
}

// Numbers are positions in columns_ counted from 1, so 0 is refused before the subtraction. A
// column added through another cursor is unknown here until ReadColumns runs.
const std::string& Cursor::ColumnName(JET_COLUMNID column) const {
  if (column == 0 || column > columns_.size()) throw Failure{JET_errColumnNotFound};
  return columns_[column - 1].name;
}

// For columns a and b, backwards becomes ORDER BY a DESC, b DESC, rowid DESC LIMIT 1. The rowid at
// the end gives rows with equal values a fixed order, without which a move could skip or repeat
// them.
Cursor::Order Cursor::OrderBy(std::vector<JET_COLUMNID> columns, const std::string& index) const {
  Order order;
  order.select = "SELECT rowid";
  order.forwards = order.backwards = " ORDER BY ";
  for (const JET_COLUMNID column : columns) {
    const std::string name = Quote(ColumnName(column));
    const std::string comma = order.names.empty() ? "" : ", ";
    order.names += comma + name;
    order.marks += comma + "?";
    order.select += ", " + name;
    order.forwards += name + ", ";
    order.backwards += name + " DESC, ";
  }
  order.select += " FROM " + quoted_table_ + index;
  order.forwards += "rowid LIMIT 1";
  order.backwards += "rowid DESC LIMIT 1";
  order.columns = std::move(columns);
  return order;
}

// In a new order the cursor stands before the first row.
void Cursor::SetIndex(std::string_view name) {
  // Choosing the current index again keeps the position.
  if (name == index_) return;
  // Anything that throws here leaves the old order and position in force, as the members change
  // afterwards.
  order_ = OrderBy(ReadIndex(*connection_, table_, name), " INDEXED BY " + IndexName(table_, name));
  index_ = name;
  key_.assign(order_.columns.size(), "");
  row_ = 0;
  place_ = Place::kBefore;
}

void Cursor::MakeKey(std::string_view value, bool is_new_key) {
  if (is_new_key) sought_.clear();
  sought_.emplace_back(value);
}

// Without a match, the cursor stands where the row would be.
bool Cursor::Seek() {
  if (index_.empty()) throw Failure{JET_errIndexNotFound};
  row_ = 0;
  place_ = Place::kBefore;
  // A key with fewer or more values than the index has columns finds nothing; there is no search
  // by prefix.
  if (sought_.size() != key_.size()) return false;
  // Stored before the search, which binds key_, and kept after a miss, so that Move goes on from
  // where the key would stand.
  key_ = sought_;
  return FindEqual(false, row_);
}

bool Cursor::Move(JET_MOVE move) {
  const bool backwards = move == JET_MovePrevious || move == JET_MoveLast;
  const bool to_end = move == JET_MoveFirst || move == JET_MoveLast;
  const bool found = to_end ? Find("", backwards) : FindNeighbour(backwards);
  // The row and its key stay as they were; the place alone tells that the cursor is past them, so
  // a move the other way returns to that row.
  if (!found) place_ = backwards ? Place::kBefore : Place::kAfter;
  return found;
}

// Looks first among rows with the same index values, then for the next values. Standing after row
// 7, a move backwards asks for rowid < 8 and so finds row 7 itself if it still exists.
bool Cursor::FindNeighbour(bool backwards) {
  LONGLONG row = row_;
  if (backwards && place_ == Place::kAfter) ++row;  // its own row is the next one
  if (!backwards && place_ == Place::kBefore) --row;
  if (FindEqual(backwards, row)) return true;
  // Without an index the rowid is the whole order, so there is nothing further to look for.
  if (order_.columns.empty()) return false;
  return Find(" WHERE (" + order_.names + (backwards ? ") < (" : ") > (") + order_.marks + ")", backwards, key_);
}

// The nearest row behind `row` among those with the same values in the index.
bool Cursor::FindEqual(bool backwards, LONGLONG row) {
  std::string condition = backwards ? " WHERE rowid < ?" : " WHERE rowid > ?";
  if (!order_.columns.empty()) condition += " AND (" + order_.names + ") = (" + order_.marks + ")";
  // The row is bound before the key because its mark comes first in the condition.
  return Find(condition, backwards, row, key_);
}

template <class... Values>
bool Cursor::Find(const std::string& condition, bool backwards, const Values&... values) {
  const std::string sql = order_.select + condition + (backwards ? order_.backwards : order_.forwards);
  sqlite::Rows rows(connection_->Prepare(sql), values...);
  // Returns before any member changes; Move and Seek rely on the old position after a miss.
  if (!rows.Next()) return false;
  row_ = rows.Number(0);
  for (size_t i = 0; i < key_.size(); ++i) key_[i] = rows.Text(int(i) + 1);
  place_ = Place::kOnRow;
  return true;
}

LONGLONG Cursor::CurrentRow() const {
  if (place_ != Place::kOnRow) throw Failure{JET_errNoCurrentRecord};
  return row_;
}

bool Cursor::Read(JET_COLUMNID column, std::string* value) const {
  const std::string sql = "SELECT " + Quote(ColumnName(column)) + " FROM " + quoted_table_ + " WHERE rowid = ?";
  sqlite::Rows rows(connection_->Prepare(sql), CurrentRow());
  // Another session may have deleted the row while place_ still says kOnRow.
  if (!rows.Next()) throw Failure{JET_errNoCurrentRecord};
  const std::string_view text = rows.Text(0);
  if (!text.data()) return false;
  *value = text;
  return true;
}

void Cursor::Delete() {
  const int deleted = connection_->Write("DELETE FROM " + quoted_table_ + " WHERE rowid = ?", CurrentRow());
  // Set before the check, so that the cursor also leaves a row that someone else deleted. row_ and
  // key_ remain for the next move to start from.
  place_ = Place::kAfter;
  if (deleted == 0) throw Failure{JET_errNoCurrentRecord};
}

void Cursor::PrepareUpdate(JET_PREP kind) {
  // Called for its check: a replacement needs a current row, an insertion does not. If it throws,
  // an update prepared earlier stays as it was.
  if (kind == JET_prepReplace) CurrentRow();
  update_ = kind;
  new_values_.clear();
}

void Cursor::SetColumn(const JET_SETCOLUMN& column) {
  if (!update_) throw Failure{JET_errUpdateNotPrepared};
  // Called for its check too, so that an unknown number fails here and not in Update.
  ColumnName(column.column);
  new_values_[column.column] = column.value;
}

void Cursor::Update() {
  // The preparation is used up before the write starts, so a refused write needs a new
  // PrepareUpdate; an update without values fails earlier and stays prepared.
  if (!update_) throw Failure{JET_errUpdateNotPrepared};
  if (new_values_.empty()) throw Failure{JET_errValueRefused};
  *std::exchange(update_, std::nullopt) == JET_prepInsert ? Insert() : Replace();
}

void Cursor::Insert() {
  std::vector<std::string> values;
  // Names, marks and values all come from the same ordered map, which keeps each value at its own
  // column.
  for (const auto& [column, value] : new_values_) values.push_back(value);
  const std::string names =
      text::Join(new_values_, ", ", [&](const auto& entry) { return Quote(ColumnName(entry.first)); });
  const std::string marks = text::Join(new_values_, ", ", [](const auto&) { return "?"; });
  connection_->Write("INSERT INTO " + quoted_table_ + " (" + names + ") VALUES (" + marks + ")", values);
}

void Cursor::Replace() {
  std::vector<std::string> values;
  for (const auto& [column, value] : new_values_) values.push_back(value);
  const std::string changes =
      text::Join(new_values_, ", ", [&](const auto& entry) { return Quote(ColumnName(entry.first)) + " = ?"; });
  const std::string sql = "UPDATE " + quoted_table_ + " SET " + changes + " WHERE rowid = ?";
  if (connection_->Write(sql, values, CurrentRow()) == 0) throw Failure{JET_errNoCurrentRecord};
  // The changed row may have moved within the index. With its new values in key_, the next move
  // starts from its new position.
  for (size_t i = 0; i < key_.size(); ++i) {
    const auto changed = new_values_.find(order_.columns[i]);
    if (changed != new_values_.end()) key_[i] = changed->second;
  }
}

}  // namespace ese
