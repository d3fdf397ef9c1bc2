#include "jetstore/data_table.h"

#include "jetstore/columns.h"
#include "jetstore/result.h"
#include "jetstore/row_text.h"
#include "platform/text/convert.h"

namespace jetstore {
namespace {

constexpr std::string_view kTextColumns[] = {"LogTime", "IP", "Sender", "Recipient"};
constexpr std::span kIndexColumns = std::span(kTextColumns).subspan(1);

std::string Narrow(BSTR text) {
  return text::ToAnsi(com::View(text));
}

}  // namespace

HRESULT CCDataTable::QueryInterface(const IID& id, void** object) {
  if (id != IJetColumn::kId || !object) return Object::QueryInterface(id, object);
  *object = nullptr;
  return com::Guard([&] { return MakeColumnObject(reinterpret_cast<IJetColumn**>(object)); });
}

HRESULT CCDataTable::TableExists(BSTR table, BOOL* exists) {
  if (!exists) return E_POINTER;
  return Answer([&] {
    JET_TABLEID found = 0;
    const JET_ERR result = JetOpenTable(database_, Narrow(table), &found);
    if (result != JET_errSuccess && result != JET_errObjectNotFound) return result;
    WriteFlag(exists, result == JET_errSuccess);
    JetCloseTable(found);
    return JET_ERR(JET_errSuccess);
  });
}

HRESULT CCDataTable::OpenTable(BSTR table) {
  table_ = 0;
  return Answer([&] { return JetOpenTable(database_, Narrow(table), &table_); });
}

HRESULT CCDataTable::DeleteTable(BSTR table) {
  return Answer([&] { return JetDeleteTable(database_, Narrow(table)); });
}

HRESULT CCDataTable::CloseTable() {
  return HResultFromJetError(JetCloseTable(table_));
}

HRESULT CCDataTable::GetNumberOfColumns(ULONG* count) {
  if (!count) return E_POINTER;
  if (table_ == 0 || session_ == 0) return E_FAIL;
  return Answer([&] {
    std::vector<JET_COLUMNINFO> columns;
    const JET_ERR result = JetGetTableColumnInfo(table_, &columns);
    if (result == JET_errSuccess) *count = column_count_ = ULONG(columns.size());
    return result;
  });
}

HRESULT CCDataTable::CreateTable(BSTR name) {
  return com::Guard([&] {
    JET_TABLEID table = 0;
    const HRESULT result = InTransaction([&] {
      const JET_ERR created = JetCreateTable(database_, Narrow(name), &table);
      return created == JET_errSuccess ? AddTextColumns(table) : created;
    });
    if (result == S_OK) {
      table_ = table;
    } else {
      JetCloseTable(table);
    }
    return result;
  });
}

JET_ERR CCDataTable::AddTextColumns(JET_TABLEID table) {
  for (const std::string_view column : kTextColumns) {
    const JET_COLUMNDEF definition{.max_bytes = kMaxValueBytes, .not_null = true};
    const JET_ERR result = JetAddColumn(table, column, definition, &column_ids_[std::string(column)]);
    if (result != JET_errSuccess) return result;
  }
  return JET_errSuccess;
}

HRESULT CCDataTable::AddPrimaryKey(BOOL) {
  JET_COLUMNID column = 0;
  return HResultFromJetError(JetAddColumn(table_, "Primary KEY", {.auto_increment = true}, &column));
}

HRESULT CCDataTable::CreateIndex(BSTR index) {
  return Answer([&] { return JetCreateIndex(table_, Narrow(index), kIndexColumns); });
}

HRESULT CCDataTable::DeleteRow() {
  return HResultFromJetError(JetDelete(table_));
}

HRESULT CCDataTable::InsertRow(BSTR row) {
  return com::Guard([&] { return WriteRow(row, JET_prepInsert); });
}

HRESULT CCDataTable::UpdateRow(BSTR row) {
  return com::Guard([&] { return WriteRow(row, JET_prepReplace); });
}

HRESULT CCDataTable::WriteRow(BSTR text, JET_PREP kind) {
  const RowText row = ParseRowText(Narrow(text));
  if (row.names.empty() || row.names.size() > row.values.size()) return E_INVALIDARG;
  std::vector<JET_SETCOLUMN> columns;
  for (size_t i = 0; i < row.names.size(); ++i) columns.push_back({ColumnId(row.names[i]), row.values[i]});
  return InTransaction([&] {
    JET_ERR result = JetPrepareUpdate(table_, kind);
    if (result >= 0) result = JetSetColumns(table_, columns);
    return result < 0 ? result : JetUpdate(table_);
  });
}

// Whatever fails leaves nothing behind, and no transaction open.
template <class Body>
HRESULT CCDataTable::InTransaction(Body body) {
  JET_ERR result = JetBeginTransaction(session_);
  if (result < 0) return HResultFromJetError(result);
  result = body();
  if (result >= 0) result = JetCommitTransaction(session_);
  if (result < 0) JetRollback(session_);
  return HResultFromJetError(result);
}

HRESULT CCDataTable::SeekRow(BSTR index, BSTR key, BOOL* exists) {
  if (!exists) return E_POINTER;
  return com::Guard([&] {
    const RowText row = ParseRowText(Narrow(key));
    if (row.values.empty()) return E_INVALIDARG;
    JET_ERR result = JetSetCurrentIndex(table_, Narrow(index));
    for (size_t i = 0; i < row.values.size() && result >= 0; ++i) result = JetMakeKey(table_, row.values[i], i == 0);
    if (result >= 0) result = JetSeek(table_);
    if (result != JET_errSuccess && result != JET_errRecordNotFound) return HResultFromJetError(result);
    WriteFlag(exists, result == JET_errSuccess);
    return S_OK;
  });
}

HRESULT CCDataTable::ReadRow(BSTR column, VARIANT* value) {
  if (!value) return E_POINTER;
  return com::Guard([&] {
    std::string text;
    const JET_ERR result = JetRetrieveColumn(table_, ColumnId(Narrow(column)), &text);
    if (result != JET_errSuccess) return HResultFromJetError(result);
    const BSTR read = com::NewBstr(text::FromAnsi(text));
    VariantInit(value);
    value->vt = VT_BSTR;
    value->bstrVal = read;
    return S_OK;
  });
}

HRESULT CCDataTable::SeekFirstRow() {
  return HResultFromJetError(JetMove(table_, JET_MoveFirst));
}

HRESULT CCDataTable::SeekLastRow() {
  return HResultFromJetError(JetMove(table_, JET_MoveLast));
}

HRESULT CCDataTable::NextRow() {
  return HResultFromJetError(JetMove(table_, JET_MoveNext));
}

HRESULT CCDataTable::PreviousRow() {
  return HResultFromJetError(JetMove(table_, JET_MovePrevious));
}

JET_COLUMNID CCDataTable::ColumnId(std::string_view name) const {
  const auto column = column_ids_.find(name);
  return column == column_ids_.end() ? 0 : column->second;
}

// It lists as many columns as the last GetNumberOfColumns found. Columns that number the rows have no id for callers.
HRESULT CCDataTable::MakeColumnObject(IJetColumn** object) {
  std::vector<JET_COLUMNINFO> columns;
  const JET_ERR result = JetGetTableColumnInfo(table_, &columns);
  if (result < 0) return HResultFromJetError(result);
  if (columns.size() > column_count_) columns.resize(column_count_);
  std::vector<std::u16string> names;
  for (const JET_COLUMNINFO& column : columns) {
    names.push_back(text::FromAnsi(column.name));
    if (column.auto_increment) {
      column_ids_.erase(column.name);
    } else {
      column_ids_[column.name] = column.id;
    }
  }
  return com::Give<IJetColumn>(com::Make<CJetColumn>(com::Ptr<CCDataTable>(this), std::move(names)).get(), object);
}

}  // namespace jetstore
