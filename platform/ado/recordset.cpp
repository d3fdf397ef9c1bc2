#include "platform/ado/recordset.h"

#include "platform/ado/sql.h"
#include "platform/text/compare.h"

namespace ado {
namespace {

// The query with the ids of its rows, by which they can be changed; null when it has none.
StatementInUse PrepareToChange(const Query& query) {
  const std::string with_row_id = WithRowId(query.sql);
  if (with_row_id.empty()) return {};
  try {
    return query.connection->Prepared(with_row_id);
  } catch (const sqlite::Error&) {
    return {};  // a join or a view; any other fault shows again in the query as it was given
  }
}

// Null for a statement that yields no columns.
std::unique_ptr<Rows> Fetch(const Query& query) {
  StatementInUse statement;
  if (query.lock != Lock::kReadOnly) statement = PrepareToChange(query);
  const bool row_ids = statement != nullptr;
  if (!row_ids) statement = query.connection->Prepared(query.sql);

  BindParameters(statement.get(), query.values);
  auto rows = std::make_unique<Rows>(statement.get(), row_ids);
  if (rows->columns().empty()) rows.reset();
  return rows;
}

void AddToList(std::string* list, std::string_view item) {
  list->append(list->empty() ? "" : ",").append(item);
}

[[noreturn]] void FailForLostRecord() {
  throw _com_error(E_FAIL, u"The record is no longer in its table.");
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
    rows_ = Fetch(query);
    return sqlite3_total_changes(database) - before;
  });
  query_ = std::move(query);
  deleted_.clear();
  is_adding_ = false;
  changes_.clear();
  current_ = rows_ ? FirstShown(0) : 0;
  while (rows_ && fields_.size() < rows_->columns().size()) fields_.emplace_back(*this, fields_.size());
  return changed;
}

void CRecordset::Close() {
  CancelUpdate();
  rows_.reset();
  filter_.clear();
}

LONG CRecordset::RecordCount() {
  const size_t size = OpenRows().size();
  if (deleted_.empty() && filter_.empty()) return LONG(size);
  LONG count = 0;
  for (size_t row = FirstShown(0); row < size; row = FirstShown(row + 1)) ++count;
  return count;
}

size_t CRecordset::FirstShown(size_t row) const {
  const Rows& rows = OpenRows();
  const auto holds = [&](const Criterion& criterion) {
    return criterion.Matches(rows.At(row, FindColumn(criterion.column())));
  };
  while (row < rows.size() && (IsDeleted(row) || !std::all_of(filter_.begin(), filter_.end(), holds))) ++row;
  return row;
}

void CRecordset::MoveFirst() {
  Update();
  current_ = FirstShown(0);
  CurrentRow();
}

void CRecordset::MoveNext() {
  Update();
  current_ = FirstShown((IsDeleted(current_) ? current_ : CurrentRow()) + 1);
}

void CRecordset::Filter(std::u16string_view text) {
  Update();
  std::vector<Criterion> criteria = SplitCriteria(text);
  for (const Criterion& criterion : criteria) FindColumn(criterion.column());
  filter_ = std::move(criteria);
  current_ = FirstShown(0);
}

void CRecordset::Find(std::u16string_view text, ULONG skip) {
  Update();
  if (Bof()) return;
  const Criterion criterion(text);
  const size_t column = FindColumn(criterion.column());
  for (; skip > 0 && !Eof(); --skip) MoveNext();
  while (!Eof() && (IsDeleted(current_) || !criterion.Matches(rows_->At(current_, column)))) MoveNext();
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

void CRecordset::Update() {
  OpenRows();
  if (is_adding_) {
    StoreNewRecord();
  } else if (!changes_.empty()) {
    StoreChanges();
  }
  CancelUpdate();
}

void CRecordset::CancelUpdate() {
  OpenRows();
  is_adding_ = false;
  changes_.clear();
}

void CRecordset::AddNew() {
  Update();
  TableToChange();
  is_adding_ = true;
}

void CRecordset::Delete() {
  const bool is_stored = !is_adding_;
  CancelUpdate();
  if (!is_stored) return;
  const std::string sql = "DELETE FROM " + TableToChange() + " WHERE _rowid_=? RETURNING 1";
  if (RunChange(sql, rows_->RowId(CurrentRow())).empty()) FailForLostRecord();
  deleted_.resize(std::max(deleted_.size(), current_ + 1));
  deleted_[current_] = true;
}

std::string CRecordset::TableToChange() const {
  for (const Column& column : OpenRows().columns()) {
    if (rows_->has_row_ids() && !column.table.empty()) return Quote(column.table);
  }
  throw _com_error(kNotUpdatable, u"The records of this recordset cannot be changed.");
}

// The statement gives back what was stored, which may differ from what was set by the column's rules.
void CRecordset::StoreChanges() {
  std::string assignments, names;
  for (const auto& [column, value] : changes_) {
    const std::string name = Quote(ColumnAt(column).in_table);
    AddToList(&assignments, name + "=?");
    AddToList(&names, name);
  }
  const std::string table = Quote(ColumnAt(changes_.begin()->first).table);
  const std::vector<Value> stored = RunChange(
      "UPDATE " + table + " SET " + assignments + " WHERE _rowid_=? RETURNING " + names, rows_->RowId(current_));
  if (stored.empty()) FailForLostRecord();
  auto value = stored.begin();
  for (const auto& change : changes_) rows_->Replace(current_, change.first, *value++);
}

void CRecordset::StoreNewRecord() {
  std::string names, places, all_names;
  for (const auto& [column, value] : changes_) {
    AddToList(&names, Quote(ColumnAt(column).in_table));
    AddToList(&places, "?");
  }
  for (const Column& column : rows_->columns()) {
    AddToList(&all_names, column.table.empty() ? "NULL" : Quote(column.in_table));
  }
  const std::string values = names.empty() ? " DEFAULT VALUES" : "(" + names + ") VALUES (" + places + ")";
  const std::vector<Value> stored =
      RunChange("INSERT INTO " + TableToChange() + values + " RETURNING " + all_names + ",_rowid_", std::nullopt);
  if (stored.empty()) throw _com_error(E_FAIL, u"The table did not take the record.");
  current_ = rows_->size();
  rows_->Append(stored);
}

// The parameters are the fields that were set, and then the id. Gives the values that the statement returns.
std::vector<Value> CRecordset::RunChange(const std::string& sql, std::optional<LONGLONG> row_id) {
  return query_.connection->Use([&](sqlite3* database) {
    const StatementInUse statement = query_.connection->Prepared(sql);
    int index = 0, result;
    for (const auto& [column, value] : changes_) Bind(statement.get(), ++index, value);
    if (row_id) sqlite3_bind_int64(statement.get(), ++index, *row_id);
    std::vector<Value> returned;
    while ((result = sqlite3_step(statement.get())) == SQLITE_ROW) {
      for (int i = 0; i < sqlite3_column_count(statement.get()); ++i)
        returned.push_back(rows_->Keep(statement.get(), i));
    }
    if (result != SQLITE_DONE) throw sqlite::Error(database);
    return returned;
  });
}

Rows& CRecordset::OpenRows() const {
  if (!rows_) throw _com_error(kObjectClosed, u"The recordset is closed.");
  return *rows_;
}

size_t CRecordset::CurrentRow() const {
  if (current_ >= OpenRows().size() || IsDeleted(current_)) {
    throw _com_error(kNoCurrentRecord, u"There is no current record.");
  }
  return current_;
}

const Column& CRecordset::ColumnAt(size_t column) const {
  const std::vector<Column>& columns = OpenRows().columns();
  if (column >= columns.size()) throw _com_error(kItemNotFound, u"The recordset has no such field.");
  return columns[column];
}

com::Variant CRecordset::ValueAt(size_t column) const {
  const VARTYPE type = ColumnAt(column).type;
  if (const auto change = changes_.find(column); change != changes_.end()) return change->second;
  return ToVariant(is_adding_ ? Value() : rows_->At(CurrentRow(), column), type);
}

std::u16string CRecordset::TextAt(size_t column) const {
  ColumnAt(column);
  if (is_adding_ || !changes_.empty()) return ValueAt(column).Text();
  const Value& value = rows_->At(CurrentRow(), column);
  return value.kind == Value::kText ? text::FromUtf8(value.View()) : ValueAt(column).Text();
}

void CRecordset::SetValueAt(size_t column, const VARIANT& value) {
  const Column& target = ColumnAt(column);
  if (target.table.empty() || !(is_adding_ || rows_->RowId(CurrentRow()))) {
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
