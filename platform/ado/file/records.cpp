// Adding, changing and deleting the records of a file, and their large values.
#include "platform/ado/file/file_provider.h"
#include "platform/ado/file/values.h"
#include "platform/ado/sql.h"
#include "platform/com/error.h"

namespace ado {
namespace {

[[noreturn]] void FailForLostRecord() {
  throw _com_error(E_FAIL, u"The record is no longer in its table.");
}

// Changing a record needs its row id. Rows that carry none are refused here, before a statement
// runs with a wrong one.
LONGLONG IdOf(const Rows& rows, size_t row) {
  const std::optional<LONGLONG> id = rows.RowId(row);
  if (!id) throw _com_error(kNotUpdatable, u"The record cannot be told apart in its table.");
  return *id;
}

// Names and places follow the order of the changes, and BindChanges walks them in the same order.
// Changes to id and entry give, apart from quoting, INSERT INTO list(id,entry) VALUES (?,?);
// without changes the record consists of defaults.
std::string InsertStatement(const Rows& shape, const Changes& changes) {
  std::string names, places;
  for (const auto& [column, change] : changes) {
    AddToList(&names, Quote(shape.columns()[column].in_table));
    AddToList(&places, "?");
  }
  return "INSERT INTO " + std::string(shape.Table()) +
         (names.empty() ? " DEFAULT VALUES" : "(" + names + ") VALUES (" + places + ")");
}

// Chunks get their room, to be filled later.
void BindChanges(sqlite3_stmt* statement, const Changes& changes) {
  // SQLite numbers parameters from 1, hence the increment before each use.
  int index = 0;
  for (const auto& [column, change] : changes) {
    if (!change.chunks) {
      Bind(statement, ++index, change.value);
    } else if (sqlite3_bind_zeroblob64(statement, ++index, change.chunks->size()) != SQLITE_OK) {
      Fail(sqlite3_db_handle(statement));
    }
  }
}

// The one row that a change returns, once the change has been made for good.
std::vector<Value> Returned(sqlite3_stmt* statement, Rows* rows) {
  // SQLite makes all changes of a RETURNING statement before it gives the first row, so no row
  // here means that no record matched.
  if (!Step(statement)) FailForLostRecord();
  std::vector<Value> values;
  for (int i = 0; i < sqlite3_column_count(statement); ++i) values.push_back(Keep(statement, i, rows));
  // Runs the statement to its end, where a change outside a transaction is committed. An error at
  // that point throws before the caller touches its rows.
  Step(statement);
  return values;
}

}  // namespace

void FileProvider::Insert(Rows* rows, const Changes& changes) {
  std::string all_names;
  for (const Column& column : rows->columns()) {
    // A computed column has no table. NULL holds its place, so that the returned values still
    // match the columns one by one, with the row id as the last.
    AddToList(&all_names, column.table.empty() ? "NULL" : Quote(column.in_table));
  }
  const StatementInUse insert = Prepared(InsertStatement(*rows, changes) + " RETURNING " + all_names + ",_rowid_");
  BindChanges(insert.get(), changes);
  for (const Value& value : Returned(insert.get(), rows)) rows->Add(value);
}

// Stores what RETURNING gives back, not what was passed in, because SQLite may convert a value to
// suit its column.
void FileProvider::Update(Rows* rows, size_t row, const Changes& changes) {
  std::string assignments, names;
  for (const auto& [column, change] : changes) {
    const std::string name = Quote(rows->columns()[column].in_table);
    AddToList(&assignments, name + "=?");
    AddToList(&names, name);
  }
  const StatementInUse update =
      Prepared("UPDATE " + std::string(rows->Table()) + " SET " + assignments + " WHERE _rowid_=? RETURNING " + names);
  BindChanges(update.get(), changes);
  // The row id follows the changes: with two of them, bound as 1 and 2, it is parameter 3.
  sqlite3_bind_int64(update.get(), int(changes.size()) + 1, IdOf(*rows, row));
  auto change = changes.begin();
  for (const Value& value : Returned(update.get(), rows)) rows->Replace(row, (change++)->first, value);
}

void FileProvider::Delete(const Rows& rows, size_t row) {
  const StatementInUse removal = Prepared("DELETE FROM " + std::string(rows.Table()) + " WHERE _rowid_=?");
  sqlite3_bind_int64(removal.get(), 1, IdOf(rows, row));
  Step(removal.get());
  // A DELETE that matches nothing is no error for SQLite; only the count tells that the record had
  // gone before.
  if (sqlite3_changes(database()) == 0) FailForLostRecord();
}

// A record without chunks is a single statement, which succeeds or fails as a whole. With chunks,
// several writes follow the insert, and the savepoint undoes them together. Unlike BEGIN, it also
// works inside an open transaction.
void FileProvider::Append(const Rows& shape, const Changes& changes) {
  const auto has_chunks = [](const auto& change) { return change.second.chunks != nullptr; };
  if (std::none_of(changes.begin(), changes.end(), has_chunks)) return AppendRecord(shape, changes);
  Execute("SAVEPOINT record");
  try {
    AppendRecord(shape, changes);
    Execute("RELEASE record");
  } catch (...) {
    // ROLLBACK TO leaves the savepoint standing, so it is released as well. The result is ignored,
    // to let the first exception reach the caller.
    sqlite3_exec(database(), "ROLLBACK TO record; RELEASE record", nullptr, nullptr, nullptr);
    throw;
  }
}

void FileProvider::AppendRecord(const Rows& shape, const Changes& changes) {
  {
    const StatementInUse insert = Prepared(InsertStatement(shape, changes));
    BindChanges(insert.get(), changes);
    Step(insert.get());
  }
  for (const auto& [column, change] : changes) {
    if (!change.chunks) continue;
    // The row id is that of the insert above, so no other insert may run on this connection in
    // between.
    const LargeValue value = OpenValue(shape.columns()[column], sqlite3_last_insert_rowid(database()), true);
    int offset = 0;
    change.chunks->ForEachPiece([&](std::string_view piece) {
      if (sqlite3_blob_write(value.get(), piece.data(), int(piece.size()), offset) != SQLITE_OK) Fail(database());
      // Pieces of 1000, 1000 and 500 bytes are written at offsets 0, 1000 and 2000.
      offset += int(piece.size());
    });
  }
}

std::string FileProvider::Read(const Rows& rows, size_t row, size_t column, size_t offset, size_t size) {
  const Column& source = rows.columns()[column];
  const std::tuple place(source.table, source.in_table, IdOf(rows, row));
  // The kept value is taken out first. If anything below throws, it is closed and the next call
  // starts afresh.
  LargeValue value = std::move(reading_.value);
  if (!value || place != reading_.place) value = OpenValue(source, IdOf(rows, row), false);
  std::string bytes(size, '\0');
  if (sqlite3_blob_read(value.get(), bytes.data(), int(size), int(offset)) != SQLITE_OK) Fail(database());
  // Stays open only while bytes remain. A value of 2500 bytes read by thousands is kept after
  // offsets 0 and 1000; the last 500 bytes reach its end and close it, which also ends its hold on
  // the database.
  if (offset + size < size_t(sqlite3_blob_bytes(value.get()))) reading_ = {std::move(value), place};
  return bytes;
}

FileProvider::LargeValue FileProvider::OpenValue(const Column& column, LONGLONG row_id, bool for_writing) {
  // The column's table is stored quoted for use in SQL, but sqlite3_blob_open wants the bare name.
  const std::string table = SqlText(column.table).NameAt(0);
  sqlite3_blob* value = nullptr;
  if (sqlite3_blob_open(database(), "main", table.c_str(), column.in_table.c_str(), row_id, for_writing, &value)) {
    Fail(database());
  }
  return LargeValue(value);
}

}  // namespace ado
