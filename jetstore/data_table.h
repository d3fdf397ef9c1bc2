// One table with its cursor. Callers name columns; the engine knows them by ids, which stand in a map that creating a
// table fills, or making a column object.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "jetstore/jetstore.h"
#include "platform/ese/ese.h"

namespace jetstore {

class CCDataTable final : public com::Object<ICDataTable, IJetRow> {
 public:
  explicit CCDataTable(JET_SESID session = 0, JET_DBID database = 0) : session_(session), database_(database) {}

  // A new column object for each request of IJetColumn.
  HRESULT QueryInterface(const IID& id, void** object) override;

  HRESULT TableExists(BSTR table, BOOL* exists) override;
  HRESULT OpenTable(BSTR table) override;
  HRESULT DeleteTable(BSTR table) override;
  HRESULT CloseTable() override;
  HRESULT GetNumberOfColumns(ULONG* count) override;
  HRESULT CreateTable(BSTR table) override;
  HRESULT AddPrimaryKey(BOOL auto_increment) override;
  HRESULT CreateIndex(BSTR index) override;

  HRESULT DeleteRow() override;
  HRESULT InsertRow(BSTR row) override;
  HRESULT SeekRow(BSTR index, BSTR key, BOOL* exists) override;
  HRESULT UpdateRow(BSTR row) override;
  HRESULT ReadRow(BSTR column, VARIANT* value) override;
  HRESULT SeekFirstRow() override;
  HRESULT SeekLastRow() override;
  HRESULT NextRow() override;
  HRESULT PreviousRow() override;

  JET_COLUMNID ColumnId(std::string_view name) const;  // 0 for an unknown one

 private:
  template <class Body>
  HRESULT InTransaction(Body body);
  JET_ERR AddTextColumns(JET_TABLEID table);
  HRESULT WriteRow(BSTR text, JET_PREP kind);
  HRESULT MakeColumnObject(IJetColumn** object);

  const JET_SESID session_;
  const JET_DBID database_;
  JET_TABLEID table_ = 0;
  ULONG column_count_ = 0;  // as last asked for
  std::map<std::string, JET_COLUMNID, std::less<>> column_ids_;
};

}  // namespace jetstore
