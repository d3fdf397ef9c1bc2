// Lists as XML files, which are saved recordsets, and as texts. All calls fail by an exception, and suit ListPage's
// Import and Export.
#pragma once

#include <optional>

#include "console/common/config_database.h"
#include "console/common/list_text.h"
#include "platform/ado/saved_recordset.h"
#include "platform/com/error.h"
#include "platform/ui/resources.h"

namespace console {

// `read` makes a row of a record, or leaves it out: as ListTable::read.
template <class Row>
std::vector<Row> ReadXmlList(const std::string& path, const std::function<std::optional<Row>(_Recordset&)>& read) {
  std::vector<Row> rows;
  for (const com::Ptr<_Recordset> records = ado::OpenSavedRecordset(path); !records->Eof(); records->MoveNext())
    if (std::optional<Row> row = read(*records)) rows.push_back(std::move(*row));
  return rows;
}

constexpr int kNoList = 20511;
enum class ListOf { kAddresses, kWords };

// The same, or the rows of a text that a person or a spreadsheet has written: `rows_in` finds those of a line. The
// lines without any go into `left_out`.
template <class Row>
std::vector<Row> ReadList(const std::string& path, const std::function<std::optional<Row>(_Recordset&)>& read,
                          const std::function<std::vector<Row>(std::u16string_view line)>& rows_in,
                          std::vector<std::u16string>* left_out, ListOf kind = ListOf::kAddresses) {
  try {
    return ReadXmlList(path, read);
  } catch (const _com_error& error) {
    if (error.Error() != ado::kNotASavedRecordset) throw;
  }
  std::function<bool(std::u16string_view)> is_address;
  if (kind == ListOf::kAddresses) is_address = [&](std::u16string_view cell) { return !rows_in(cell).empty(); };
  const std::optional<std::vector<std::u16string>> lines = ReadListLines(path, left_out, is_address);
  if (!lines) throw _com_error(ado::kNotASavedRecordset, ui::Text(kNoList));
  std::vector<Row> rows;
  for (const std::u16string& line : *lines) {
    std::vector<Row> found = rows_in(line);
    if (found.empty()) left_out->push_back(line);
    std::ranges::move(found, std::back_inserter(rows));
  }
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
