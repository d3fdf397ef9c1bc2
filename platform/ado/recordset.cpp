#include "platform/ado/recordset.h"

#include "platform/ado/criterion.h"
#include "platform/ado/sql.h"
#include "platform/text/compare.h"

namespace ado {
namespace {

// The query with the ids of its rows, by which they can be changed; an empty statement when it has none.
sqlite::Statement PrepareToChange(sqlite3* database, const std::string& sql) {
  const std::string with_row_id = WithRowId(sql);
  if (with_row_id.empty()) return {};
  try {
    return Prepare(database, with_row_id);
  } catch (const sqlite::Error&) {
    return {};  // a join or a view; any other fault shows again in the query as it was given
  }
}

// Null for a statement that yields no columns.
std::unique_ptr<Rows> Fetch(sqlite3* database, const Query& query) {
  sqlite::Statement statement;
  if (query.lock != Lock::kReadOnly) statement = PrepareToChange(database, query.sql);
  const bool row_ids = statement.handle() != nullptr;
  if (!row_ids) statement = Prepare(database, query.sql);

  BindParameters(statement.handle(), query.values);
  auto rows = std::make_unique<Rows>(statement.handle(), row_ids);
  if (rows->columns().empty()) rows.reset();
  return rows;
}

}  // namespace

void CRecordset::Open(std::u16string_view source, const com::Ptr<_Connection>& connection, Lock lock) {
  if (rows_) throw _com_error(kObjectOpen, u"The recordset is open already.");
  Run({.connection = connection.As<CConnection>(), .sql = ToSqlite(source), .lock = lock});
}

void CRecordset::Requery() {
  OpenRows();
  Run(query_);
}

LONG CRecordset::Run(Query query) {
  if (!query.connection) throw _com_error(kInvalidConnection, u"The recordset has no connection to a database.");
  const LONG changed = query.connection->Use([&](sqlite3* database) {
    const int before = sqlite3_total_changes(database);
    rows_ = Fetch(database, query);
    return sqlite3_total_changes(database) - before;
  });
  query_ = std::move(query);
  current_ = 0;
  changes_.clear();
  while (rows_ && fields_.size() < rows_->columns().size()) fields_.emplace_back(*this, fields_.size());
  return changed;
}

void CRecordset::Close() {
  OpenRows();
  rows_.reset();
  changes_.clear();
}

void CRecordset::MoveFirst() {
  Update();
  current_ = 0;
  CurrentRow();
}

void CRecordset::MoveNext() {
  Update();
  current_ = CurrentRow() + 1;
}

void CRecordset::Find(std::u16string_view text, ULONG skip) {
  Update();
  if (Bof()) return;
  const Criterion criterion(text);
  const size_t column = FindColumn(criterion.column());
  current_ = std::min(current_ + skip, rows_->size());
  while (current_ < rows_->size() && !criterion.Matches(rows_->At(current_, column))) ++current_;
}

Field& CRecordset::Field(std::u16string_view name) {
  return fields_[FindColumn(name)];
}

// Most callers write a name as the table has it.
size_t CRecordset::FindColumn(std::u16string_view name) const {
  const std::vector<Column>& columns = OpenRows().columns();
  for (size_t i = 0; i < columns.size(); ++i) {
    if (columns[i].name == name) return i;
  }
  for (size_t i = 0; i < columns.size(); ++i) {
    if (text::EqualNoCase(columns[i].name, name)) return i;
  }
  throw _com_error(kItemNotFound, u"The recordset has no field \"" + std::u16string(name) + u"\".");
}

// The statement gives back what was stored, which may differ from what was set by the column's rules.
void CRecordset::Update() {
  Rows& rows = OpenRows();
  if (changes_.empty()) return;
  std::string assignments, names;
  for (const auto& [column, value] : changes_) {
    const std::string separator = names.empty() ? "" : ",";
    const std::string name = Quote(rows.columns()[column].in_table);
    assignments += separator + name + "=?";
    names += separator + name;
  }
  const std::string table = Quote(rows.columns()[changes_.begin()->first].table);
  const std::string sql = "UPDATE " + table + " SET " + assignments + " WHERE _rowid_=? RETURNING " + names;

  std::vector<Value> stored;
  query_.connection->Use([&](sqlite3* database) {
    const sqlite::Statement update(database, sql);
    int index = 0;
    for (const auto& [column, value] : changes_) Bind(update.handle(), ++index, value);
    sqlite3_bind_int64(update.handle(), ++index, *rows.RowId(current_));
    sqlite::Rows results(update);
    while (results.Next()) {
      for (int i = 0; i < int(changes_.size()); ++i) stored.push_back(rows.Keep(update.handle(), i));
    }
  });
  if (stored.empty()) throw _com_error(E_FAIL, u"The record is no longer in its table.");
  auto value = stored.begin();
  for (const auto& change : changes_) rows.Replace(current_, change.first, *value++);
  changes_.clear();
}

Rows& CRecordset::OpenRows() const {
  if (!rows_) throw _com_error(kObjectClosed, u"The recordset is closed.");
  return *rows_;
}

size_t CRecordset::CurrentRow() const {
  if (current_ >= OpenRows().size()) throw _com_error(kNoCurrentRecord, u"There is no current record.");
  return current_;
}

const Column& CRecordset::ColumnAt(size_t column) const {
  const std::vector<Column>& columns = OpenRows().columns();
  if (column >= columns.size()) throw _com_error(kItemNotFound, u"The recordset has no such field.");
  return columns[column];
}

com::Variant CRecordset::ValueAt(size_t column) const {
  const VARTYPE type = ColumnAt(column).type;
  const Value& value = rows_->At(CurrentRow(), column);
  const auto change = changes_.find(column);
  return change == changes_.end() ? ToVariant(value, type) : change->second;
}

std::u16string CRecordset::TextAt(size_t column) const {
  ColumnAt(column);
  const Value& value = rows_->At(CurrentRow(), column);
  const bool is_stored_text = value.kind == Value::kText && changes_.empty();
  return is_stored_text ? text::FromUtf8(value.View()) : ValueAt(column).Text();
}

void CRecordset::SetValueAt(size_t column, const VARIANT& value) {
  const Column& target = ColumnAt(column);
  if (target.table.empty() || !rows_->RowId(CurrentRow())) {
    throw _com_error(kNotUpdatable, u"The field \"" + target.name + u"\" cannot be changed in this recordset.");
  }
  changes_[column] = ConvertTo(target.type, com::Variant(value));
}

CField::CField(CRecordset& recordset, size_t column) : InnerObject(recordset), recordset_(recordset), column_(column) {}

std::u16string CField::Name() {
  return recordset_.ColumnAt(column_).name;
}
com::Variant CField::Value() {
  return recordset_.ValueAt(column_);
}
std::u16string CField::Text() {
  return recordset_.TextAt(column_);
}
void CField::SetValue(const VARIANT& value) {
  recordset_.SetValueAt(column_, value);
}

com::Ptr<_Recordset> RunQuery(Query query, LONG* affected) {
  const com::Ptr<CRecordset> recordset = com::Make<CRecordset>();
  const LONG changed = recordset->Run(std::move(query));
  if (affected) *affected = changed;
  return recordset;
}

com::Ptr<_Recordset> NewRecordset() {
  return com::Make<CRecordset>();
}

}  // namespace ado
