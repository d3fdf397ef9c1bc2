/*
 * Copies the rows of one table into the logging database and deletes them from the cache, one
 * batch after another. Run opens the first batch, pairs the columns of both sides, drops the
 * records that the database already has, and then lets MoveBatch work until a batch comes out
 * short. A batch is identified by the _rowid_ of its last row, called place, and everything up to
 * it is deleted in one statement. So a batch has to start at the cache's first row and be read in
 * _rowid_ order.
 */
#include "datalog/transfer/table_transfer.h"

#include "datalog/log/log_engine.h"
#include "datalog/record_values.h"

namespace datalog {
namespace {

constexpr LONG kBatchRows = 50;
// The fiftieth row, and the first behind it that belongs to another record.
constexpr char16_t kNextBatch[] =
    u"SELECT _rowid_ FROM %s WHERE _rowid_ > (SELECT _rowid_ FROM %s ORDER BY _rowid_ LIMIT 1 OFFSET %d) "
    u"AND id <> (SELECT id FROM %s ORDER BY _rowid_ LIMIT 1 OFFSET %d) ORDER BY _rowid_ LIMIT 1";
constexpr size_t kPieceSize = 1 << 20;
constexpr size_t kShortText = 254;

// NULL has no form as a text.
com::Variant TextOf(ado::Field& field) {
  com::Variant value = field.Value();
  if (value.vt != VT_BSTR) value = value.As(VT_BSTR);
  // A text that is empty, also after the conversion, is stored as one blank.
  return com::View(value.bstrVal).empty() ? com::Variant(u" ") : std::move(value);
}

const char16_t* ExtensionOfBody(LONG type) {
  return type == 1 ? u".txt" : type == 2 ? u".htm" : u"";
}

}  // namespace

TableTransfer::TableTransfer(const CDatalogLogContext& log, const Table& table, const com::Ptr<_Connection>& cache,
                             const Backend& backend, const std::atomic<bool>& is_killed)
    : log_(log), table_(table), cache_(cache), backend_(backend), is_killed_(is_killed) {}

// For one call per object: a second one would add the column pairs to columns_ again.
void TableTransfer::Run(bool was_emptied) {
  log_.Info(u"Start transfer of [%s] table to backend database.", table_.name);
  const bool has_bytes = std::ranges::count(table_.columns, ColumnType::kBytes, &Column::type) > 0;
  const std::u16string next_batch =
      text::Format(kNextBatch, table_.name, table_.name, kBatchRows - 1, table_.name, kBatchRows - 1);
  // Suppose one record fills the rows 50 to 54. The inner query then gives 55, and the batch holds
  // 54 rows. With fewer than 50 rows, or no other record behind the fiftieth, it gives NULL, and
  // IFNULL lets all rows in.
  batch_->Open(text::Format(u"SELECT _rowid_ AS place, * FROM %s WHERE _rowid_ < IFNULL((%s), %I64d) ORDER BY _rowid_",
                            table_.name, next_batch, std::numeric_limits<LONGLONG>::max()),
               cache_, has_bytes ? ado::Lock::kPiecewise : ado::Lock::kReadOnly);
  if (batch_->Eof()) return log_.Info(u"[%s] table is empty... nothing to transfer.", table_.name);

  OpenBackendTable();
  // Rows that an engine adds meanwhile stand behind those of the batch.
  removal_ = ado::NewCommand(cache_, text::Format(u"DELETE FROM %s WHERE _rowid_ <= ?", table_.name));
  while (!was_emptied && RemoveMovedRecords()) continue;
  // A batch under 50 rows held all that was left when it was opened, so no further query is made.
  // If exactly 50 were left, the Requery finds nothing and Eof ends the loop.
  log_.Info(u"Transferring records...");
  while (!batch_->Eof() && MoveBatch() >= kBatchRows) batch_->Requery();
  log_.Info(u"All records transferred.");
}

void TableTransfer::OpenBackendTable() {
  log_.Info(u"Opening [%s] table on backend database.", table_.name);
  target_->Open(text::Format(u"SELECT * FROM %s WHERE 1=0", table_.name), backend_.connection, ado::Lock::kAppendOnly);
  for (const Column& column : table_.columns) {
    if (column.copy == Copy::kNothing || !column.ExistsOn(backend_.kind)) continue;
    columns_.push_back({column.copy, batch_->Field(column.copy == Copy::kTextType ? u"type" : column.name),
                        target_->Field(column.name)});
  }
}

// They are the first ones, if any. True when all of the batch were.
bool TableTransfer::RemoveMovedRecords() {
  double last_id = 0;
  com::Variant last_place;
  for (; !batch_->Eof(); batch_->MoveNext()) {
    const double id = batch_->Field(u"id").Value().As(VT_R8).dblVal;
    // Further rows with the same id are not looked up again.
    if (id != last_id && !HasMoved(id)) break;
    last_id = id;
    last_place = batch_->Field(u"place").Value();
  }
  // The first row was new, so the batch still stands on it and needs no Requery.
  if (last_place.vt == VT_EMPTY) return false;
  // Requery goes back to a first row, so this has to be read before it.
  const bool were_all = batch_->Eof();
  log_.Info(u"Some records are in the backend database already.");
  removal_->Execute({last_place});
  batch_->Requery();
  return were_all;
}

bool TableTransfer::HasMoved(double id) const {
  // Ids below this bound do not identify a record, so such rows are copied without a look into the
  // database.
  if (id < double(kFirstUniqueId)) return false;
  const std::u16string query = text::Format(u"SELECT TOP 1 id FROM %s WHERE id = ?", table_.name);
  return !ado::NewCommand(backend_.connection, query)->Execute({com::Variant(id)})->Eof();
}

// Returns the number of its rows.
LONG TableTransfer::MoveBatch() {
  log_.Info(u"Begin backend transaction...");
  ado::Transaction transaction(backend_.connection);
  log_.Info(u"Backend transaction started.");
  const LONG rows = batch_->RecordCount();
  com::Variant last_place;
  for (LONG row = 1; row <= rows; ++row, batch_->MoveNext()) {
    target_->AddNew();
    for (const ColumnCopy& column : columns_) CopyColumn(column);
    target_->Update();
    // The MoveNext after the last row leaves no current one, so the place is read before it.
    if (row == rows) last_place = batch_->Field(u"place").Value();
    if (!is_killed_) continue;
    log_.Info(u"Attendant has signalled shutdown...");
    log_.Info(u"Not all records transferred... need to shutdown immediately.");
    log_.Info(u"Rolling backend transaction...");
    log_.Info(u"Transferred [%u] records.", moved_);
    throw _com_error(E_ABORT);
  }

  log_.Info(u"Begin cache transaction...");
  ado::Transaction removal(cache_);
  log_.Info(u"Cache transaction started.");
  // Deleting before either commit makes a locked cache throw here, while the database's
  // transaction can still be rolled back. If the database's commit fails, the deletion is undone
  // as well.
  removal_->Execute({last_place});

  const bool is_last = rows < kBatchRows;
  log_.Info(is_last ? u"Commiting last backend transaction..." : u"Commiting backend transaction...");
  transaction.Commit();
  log_.Info(is_last ? u"Last backend transaction commited." : u"Backend transaction commited.");
  log_.Info(is_last ? u"Commiting last cache transaction..." : u"Commiting cache transaction...");
  removal.Commit();
  log_.Info(is_last ? u"Last cache transaction commited." : u"Cache transaction commited.");
  log_.Info(u"Transferred [%u] records.", moved_ += rows);
  return rows;
}

void TableTransfer::CopyColumn(const ColumnCopy& column) const {
  switch (column.copy) {
    case Copy::kNothing:
      return;
    case Copy::kValue:
      return column.to.SetValue(column.from.Value());
    case Copy::kText:
      return column.to.SetValue(TextOf(column.from));
    case Copy::kText254:
      // The limit counts UTF-16 units, so a surrogate pair that lies across it is cut in half.
      return column.to.SetValue(com::Variant(TextOf(column.from).Text().substr(0, kShortText)));
    case Copy::kAttachmentPieces:
      return CopyPieces(column, u"Start transfer of attachment data...", u"Attachment data transferred ok.");
    case Copy::kBodyPieces:
      return CopyPieces(column, u"Start transfer of body data...", u"Body data transferred ok.");
    case Copy::kTextType:
      return column.to.SetValue(com::Variant(ExtensionOfBody(column.from.Number())));
  }
}

// Also a column without content is set: a server takes rows with the same columns as one stream.
void TableTransfer::CopyPieces(const ColumnCopy& column, const char16_t* start, const char16_t* end) const {
  log_.Info(start);
  column.to.SetValue(NullValue());
  for (;;) {
    log_.Info(u"Get 1MB chunk...");
    // Content of 2,621,440 bytes comes as two pieces of 1,048,576 and one of 524,288. The fourth
    // call gives NULL and ends the loop.
    const com::Variant piece = column.from.GetChunk(kPieceSize);
    if (piece.vt == VT_NULL) break;
    log_.Info(u"Append chunk [%u]...", BytesIn(piece).size());
    column.to.AppendChunk(BytesIn(piece));
    log_.Info(u"Chunk appended.");
  }
  log_.Info(u"No more data chunks.");
  log_.Info(end);
}

}  // namespace datalog
