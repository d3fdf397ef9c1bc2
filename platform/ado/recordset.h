// A recordset: the rows that a query brought, and the place of the current one.
#pragma once

#include <deque>
#include <memory>
#include <vector>

#include "platform/ado/ado.h"
#include "platform/ado/connection.h"
#include "platform/ado/criterion.h"
#include "platform/ado/object.h"
#include "platform/ado/rows.h"

namespace ado {

class CRecordset;

class CField final : public InnerObject<Field> {
 public:
  CField(CRecordset& recordset, size_t column);

  std::u16string Name() override;
  com::Variant Value() override;
  std::u16string Text() override;
  void SetValue(const VARIANT& value) override;
  com::Variant GetChunk(size_t most) override;
  void AppendChunk(std::string_view bytes) override;

 private:
  CRecordset& recordset_;
  const size_t column_;
};

class CRecordset final : public Object<_Recordset> {
 public:
  void Open(std::u16string_view source, const com::Ptr<_Connection>& connection, Lock lock) override;
  void Requery() override;
  void Close() override;
  bool IsOpen() override { return rows_ != nullptr; }
  LONG RecordCount() override;
  bool Bof() override { return !is_adding_ && FirstShown(0) == OpenRows().size(); }
  bool Eof() override { return current_ == OpenRows().size() && !is_adding_; }
  void MoveFirst() override;
  void MoveNext() override;
  void Filter(std::u16string_view criteria) override;
  void Find(std::u16string_view criterion, ULONG skip) override;
  ado::Field& Field(std::u16string_view name) override;
  void Update() override;
  void CancelUpdate() override;
  void AddNew() override;
  void Delete() override;

  // Returns how many rows the query changed. One that yields no columns leaves the recordset closed.
  LONG Run(com::Ptr<CConnection> connection, Request request);
  // Without a connection the rows are changed in memory alone.
  void Show(std::shared_ptr<Rows> rows);

  Rows& OpenRows() const;
  size_t FirstShown(size_t from) const;  // the number of rows when there is none

  // For the fields.
  const Column& ColumnAt(size_t column) const;
  com::Variant ValueAt(size_t column) const;
  std::u16string TextAt(size_t column) const;
  void SetValueAt(size_t column, const VARIANT& value);
  com::Variant ChunkAt(size_t column, size_t most);
  void AppendChunkAt(size_t column, std::string_view bytes);

 private:
  size_t CurrentRow() const;
  size_t FindColumn(std::u16string_view name) const;
  bool IsDeleted(size_t row) const { return row < deleted_.size() && deleted_[row]; }
  void MoveTo(size_t row);
  void RequireChangeable() const;
  NewValue& ChangeAt(size_t column);
  void Store(Provider& provider);
  void StoreInMemory();
  std::string BytesAt(size_t column, size_t offset, size_t most) const;

  com::Ptr<CConnection> connection_;
  Request request_;             // so that it can ask again
  std::shared_ptr<Rows> rows_;  // null while the recordset is closed; shared only when they can't be changed
  std::vector<bool> deleted_;   // by row, as far as any is
  std::vector<Criterion> filter_;
  size_t current_ = 0;
  bool is_adding_ = false;  // the current record is a new one, and `current_` the one before it
  Changes changes_;         // to the current record, until they are stored
  struct {
    size_t column = 0, offset = 0;
  } next_chunk_;
  std::deque<CField> fields_;  // by column; a field stays where it is, since callers may hold it
};

com::Ptr<_Recordset> RunQuery(com::Ptr<CConnection> connection, Request request, LONG* affected);

}  // namespace ado
