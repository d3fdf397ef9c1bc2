// A recordset: the rows that a query brought, and the place of the current one.
#pragma once

#include <deque>
#include <map>
#include <memory>
#include <vector>

#include "platform/ado/ado.h"
#include "platform/ado/connection.h"
#include "platform/ado/object.h"
#include "platform/ado/rows.h"

namespace ado {

// What a recordset was opened with, so that it can ask again.
struct Query {
  com::Ptr<CConnection> connection;
  std::string sql;
  std::vector<com::Variant> values = {};  // of its parameters
  Lock lock = Lock::kReadOnly;
};

class CRecordset;

class CField final : public InnerObject<Field> {
 public:
  CField(CRecordset& recordset, size_t column);

  std::u16string Name() override;
  com::Variant Value() override;
  std::u16string Text() override;
  void SetValue(const VARIANT& value) override;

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
  LONG RecordCount() override { return LONG(OpenRows().size()); }
  bool Bof() override { return OpenRows().size() == 0; }
  bool Eof() override { return current_ == OpenRows().size(); }
  void MoveFirst() override;
  void MoveNext() override;
  void Find(std::u16string_view criterion, ULONG skip) override;
  ado::Field& Field(std::u16string_view name) override;
  void Update() override;

  // Returns how many rows the query changed. One that yields no columns leaves the recordset closed.
  LONG Run(Query query);

  // For the fields.
  const Column& ColumnAt(size_t column) const;
  com::Variant ValueAt(size_t column) const;
  std::u16string TextAt(size_t column) const;
  void SetValueAt(size_t column, const VARIANT& value);

 private:
  Rows& OpenRows() const;
  size_t CurrentRow() const;
  size_t FindColumn(std::u16string_view name) const;

  Query query_;
  std::unique_ptr<Rows> rows_;  // null while the recordset is closed
  size_t current_ = 0;
  std::map<size_t, com::Variant> changes_;  // to the current record, by column, until they are stored
  std::deque<CField> fields_;               // by column; a field stays where it is, since callers may hold it
};

com::Ptr<_Recordset> RunQuery(Query query, LONG* affected);

}  // namespace ado
