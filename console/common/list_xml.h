// Lists as XML files: saved recordsets. Both calls fail by an exception, and suit ListPage's Import and Export.
#pragma once

#include <optional>

#include "console/common/config_database.h"
#include "platform/ado/saved_recordset.h"

namespace console {

// `read` makes a row of a record, or leaves it out: as ListTable::read.
template <class Row>
std::vector<Row> ReadXmlList(const std::string& path, const std::function<std::optional<Row>(_Recordset&)>& read) {
  std::vector<Row> rows;
  for (const com::Ptr<_Recordset> records = ado::OpenSavedRecordset(path); !records->Eof(); records->MoveNext())
    if (std::optional<Row> row = read(*records)) rows.push_back(std::move(*row));
  return rows;
}

// The file declares the columns of `query`, such as "SELECT * FROM table", which asks config.mdb and has no condition.
// `write` gives a row's values in the order of `columns`: as ListTable::write.
template <class Row, class Write>
void WriteXmlList(const std::string& path, const std::u16string& query, const std::vector<std::u16string>& columns,
                  const std::vector<Row>& rows, Write write) {
  ado::SaveRecordset(OpenConfig(query + u" WHERE 1 = 0"), path);
  const com::Ptr<_Recordset> records = ado::OpenSavedRecordset(path);
  for (const Row& row : rows) {
    const std::vector<com::Variant> values = std::invoke(write, row);
    records->AddNew();
    for (size_t i = 0; i < columns.size(); ++i) records->Field(columns[i]).SetValue(values[i]);
  }
  ado::SaveRecordset(records, path);
}

}  // namespace console
