/*
 * Keeps a cursor over Rows and gathers changes to one record until they are stored. Run fetches
 * rows from the provider through the connection, and Show resets the cursor to them. CField passes
 * each call on with its column; what it sets waits in changes_, over which reads of values and
 * texts look first. Update writes these changes to the database, or into the rows themselves if
 * there is no connection, and the moves, Filter, Find and AddNew call it before anything else.
 */
#include "platform/ado/recordset.h"

#include "platform/ado/saved/types.h"
#include "platform/com/safearray.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace ado {
namespace {

Records& RecordsOf(Provider& provider) {
  if (!provider.records()) throw _com_error(kNotUpdatable, u"The records of this database cannot be changed.");
  return *provider.records();
}

}  // namespace

void CRecordset::Open(std::u16string_view source, const com::Ptr<_Connection>& connection, Lock lock) {
  if (rows_) throw _com_error(kObjectOpen, u"The recordset is open already.");
  Run(connection.As<CConnection>(), {.text = text::ToUtf8(source), .lock = lock});
}

void CRecordset::Requery() {
  OpenRows();
  // There are no fetched records to renew, so only the pending one is dropped.
  if (request_.lock == Lock::kAppendOnly) return CancelUpdate();
  Run(connection_, request_);
}

LONG CRecordset::Run(com::Ptr<CConnection> connection, Request request) {
  if (!connection) throw _com_error(kInvalidConnection, u"The recordset has no connection to a database.");
  // The members change only after the provider has succeeded, so a failed query leaves the old
  // rows and request in place.
  Outcome outcome = connection->Use([&](Provider& provider) { return provider.Run(request); });
  connection_ = std::move(connection);
  request_ = std::move(request);
  Show(std::move(outcome.rows));
  return outcome.affected;
}

void CRecordset::Show(std::shared_ptr<Rows> rows) {
  rows_ = std::move(rows);
  deleted_.clear();
  is_adding_ = false;
  changes_.clear();
  // The filter survives new rows, so this may pass over the first ones. It has to follow the
  // clearing of deleted_, whose marks belong to the old rows.
  MoveTo(rows_ ? FirstShown(0) : 0);
  while (rows_ && fields_.size() < rows_->columns().size()) fields_.emplace_back(*this, fields_.size());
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

// Gives the first row from `row` on that is neither deleted nor filtered out, or the number of
// rows if there is none, which is the position at the end.
size_t CRecordset::FirstShown(size_t row) const {
  const Rows& rows = OpenRows();
  const auto holds = [&](const Criterion& criterion) {
    return criterion.Matches(rows.At(row, FindColumn(criterion.column())));
  };
  while (row < rows.size() && (IsDeleted(row) || !std::all_of(filter_.begin(), filter_.end(), holds))) ++row;
  return row;
}

// The position within a large value belongs to one record, so each move starts it anew.
void CRecordset::MoveTo(size_t row) {
  current_ = row;
  next_chunk_ = {};
}

void CRecordset::MoveFirst() {
  Update();
  MoveTo(FirstShown(0));
  // Throws if no record is shown, as with an empty result.
  CurrentRow();
}

void CRecordset::MoveNext() {
  Update();
  // A deleted record has no CurrentRow but can still be left. From the end, CurrentRow throws.
  MoveTo(FirstShown((IsDeleted(current_) ? current_ : CurrentRow()) + 1));
}

void CRecordset::Filter(std::u16string_view text) {
  Update();
  std::vector<Criterion> criteria = SplitCriteria(text);
  // An unknown column fails here, before the old filter is replaced.
  for (const Criterion& criterion : criteria) FindColumn(criterion.column());
  filter_ = std::move(criteria);
  MoveTo(FirstShown(0));
}

void CRecordset::Find(std::u16string_view text, ULONG skip) {
  Update();
  if (Bof()) return;
  const Criterion criterion(text);
  const size_t column = FindColumn(criterion.column());
  // The search begins with the current record itself; a skip of 1 starts at the next. Without a
  // match it stops at the end.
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
  if (!is_adding_ && changes_.empty()) return;
  connection_ ? connection_->Use([this](Provider& provider) { Store(provider); }) : StoreInMemory();
  // Reached only when storing succeeded; after an error the changes are still pending.
  CancelUpdate();
}

void CRecordset::StoreInMemory() {
  if (is_adding_) {
    // A row in memory has one value more than there are columns, its id. It is complete, and
    // size() counts it, only after both steps.
    for (size_t i = 0; i < rows_->columns().size(); ++i) rows_->Add({});
    rows_->Add({.integer = 0, .kind = Value::kInteger});  // its id
    MoveTo(rows_->size() - 1);
  }
  for (const auto& [column, change] : changes_)
    rows_->Replace(current_, column, saved::Keep(change.value, rows_.get()));
}

void CRecordset::Store(Provider& provider) {
  // Chunks go on as they are, so that a large value need not be whole in memory. The calls below
  // take no chunks, hence the joining.
  if (request_.lock == Lock::kAppendOnly) return provider.Append(*rows_, changes_);
  for (auto& [column, change] : changes_) {
    if (change.chunks) change = {com::BytesToVariant(change.chunks->Whole()), nullptr};
  }
  if (!is_adding_) return RecordsOf(provider).Update(rows_.get(), current_, changes_);
  RecordsOf(provider).Insert(rows_.get(), changes_);
  // The new record becomes current even if the filter would hide it.
  MoveTo(rows_->size() - 1);
}

void CRecordset::CancelUpdate() {
  OpenRows();
  is_adding_ = false;
  changes_.clear();
}

void CRecordset::AddNew() {
  Update();
  RequireChangeable();
  is_adding_ = true;
}

void CRecordset::Delete() {
  // A record that was never stored is merely dropped. This must be noted first, as CancelUpdate
  // clears the flag.
  const bool is_stored = !is_adding_;
  CancelUpdate();
  if (!is_stored) return;
  RequireChangeable();
  const size_t row = CurrentRow();
  if (connection_) connection_->Use([&](Provider& provider) { RecordsOf(provider).Delete(*rows_, row); });
  // The row stays in rows_ and is only marked, so the numbers of the other rows hold.
  deleted_.resize(std::max(deleted_.size(), current_ + 1));
  deleted_[current_] = true;
}

void CRecordset::RequireChangeable() const {
  if (OpenRows().Table().empty() || !(rows_->has_row_ids() || request_.lock == Lock::kAppendOnly)) {
    throw _com_error(kNotUpdatable, u"The records of this recordset cannot be changed.");
  }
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
  if (const auto change = changes_.find(column); change != changes_.end()) {
    return change->second.chunks ? com::BytesToVariant(change->second.chunks->Whole()) : change->second.value;
  }
  // A field of a new record reads as null until it is set.
  const Value value = is_adding_ ? Value() : rows_->At(CurrentRow(), column);
  return value.kind == Value::kLeftOut ? com::BytesToVariant(BytesAt(column, 0, value.size)) : ToVariant(value, type);
}

// Of the stored value.
std::string CRecordset::BytesAt(size_t column, size_t offset, size_t most) const {
  const Value& value = rows_->At(CurrentRow(), column);
  // Of 10 bytes, offset 8 and a wish for 5 give 2. An offset of 12 is clamped to 10 and gives
  // none, where the plain difference could wrap around.
  const size_t size = std::min(most, value.size - std::min<size_t>(offset, value.size));
  if (size == 0) return {};
  if (value.kind != Value::kLeftOut) return std::string(value.View().substr(offset, size));
  return connection_->Use(
      [&](Provider& provider) { return RecordsOf(provider).Read(*rows_, current_, column, offset, size); });
}

com::Variant CRecordset::ChunkAt(size_t column, size_t most) {
  ColumnAt(column);
  // Turning to another column starts that one from its beginning, and coming back starts over too.
  if (column != next_chunk_.column) next_chunk_ = {.column = column};
  const std::string bytes = BytesAt(column, next_chunk_.offset, most);
  next_chunk_.offset += bytes.size();
  return bytes.empty() ? ToVariant(Value(), kBytesType) : com::BytesToVariant(bytes);
}

std::u16string CRecordset::TextAt(size_t column) const {
  ColumnAt(column);
  if (is_adding_ || !changes_.empty()) return ValueAt(column).Text();
  const Value& value = rows_->At(CurrentRow(), column);
  // Stored text is converted directly, without a Variant in between.
  return value.kind == Value::kText ? text::FromUtf8(value.View()) : ValueAt(column).Text();
}

NewValue& CRecordset::ChangeAt(size_t column) {
  const Column& target = ColumnAt(column);
  if (target.table.empty() || !(is_adding_ || rows_->RowId(CurrentRow()))) {
    throw _com_error(kNotUpdatable, u"The field \"" + target.name + u"\" cannot be changed in this recordset.");
  }
  // This creates the entry, so the checks have to come first: an entry alone makes Update store
  // something.
  return changes_[column];
}

void CRecordset::SetValueAt(size_t column, const VARIANT& value) {
  // Converted before ChangeAt, so that a value of the wrong type leaves no empty change behind.
  com::Variant converted = ConvertTo(ColumnAt(column).type, com::Variant(value));
  ChangeAt(column) = {std::move(converted), nullptr};
}

void CRecordset::AppendChunkAt(size_t column, std::string_view bytes) {
  if (ColumnAt(column).type != kBytesType) throw _com_error(kInvalidArgument, u"Only a field of bytes takes chunks.");
  NewValue& change = ChangeAt(column);
  // Later calls add to the same chunks. SetValueAt discards them.
  if (!change.chunks) change.chunks = std::make_unique<Chunks>();
  change.chunks->Append(bytes);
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
com::Variant CField::GetChunk(size_t most) {
  return recordset_.ChunkAt(column_, most);
}
void CField::AppendChunk(std::string_view bytes) {
  recordset_.AppendChunkAt(column_, bytes);
}

// A statement without columns also gives a recordset, but a closed one. `affected` may be null.
com::Ptr<_Recordset> RunQuery(com::Ptr<CConnection> connection, Request request, LONG* affected) {
  const com::Ptr<CRecordset> recordset = com::Make<CRecordset>();
  const LONG changed = recordset->Run(std::move(connection), std::move(request));
  if (affected) *affected = changed;
  return recordset;
}

com::Ptr<_Recordset> NewRecordset() {
  return com::Make<CRecordset>();
}

}  // namespace ado
