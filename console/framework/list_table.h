// The rows of a table that a list of a page shows, and writes anew when it has changed. See ListPage::BindList.
#pragma once

#include <algorithm>
#include <functional>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "console/common/config_database.h"

namespace console {

using Values = std::vector<com::Variant>;

// Which rows and columns of a table, mostly of config.mdb. Everything here fails with a _com_error.
struct TableRows {
  com::Ptr<_Recordset> Read() const;
  // Within the caller's transaction.
  void DeleteAll() const;
  std::function<void(Values)> Inserter() const;
  std::function<void(const Values&)> Remover() const;  // of the rows that have exactly these values

  std::u16string table;
  std::vector<std::u16string> columns;
  // Where the table is shared: only the rows with this value in this column, which new rows get too.
  std::u16string owner_column = {};
  com::Variant owner = {};
  std::u16string position_column = {};  // numbers the rows from 0, and they are read in its order
  std::u16string condition = {};        // in SQL, for a share of the table that no one owner names
  // Another database than config.mdb: the table is then saved in a transaction of its own.
  std::function<com::Ptr<_Connection>()> database = ConfigConnection;
  bool is_unordered = false;  // a save touches only the rows that have been added or removed
};

// Row needs an operator==.
template <class Row>
struct ListTable {
  TableRows rows;
  std::function<std::optional<Row>(_Recordset&)> read;  // nothing leaves the row out; the next rewrite drops it
  std::function<Values(const Row&)> write;              // in the order of the columns
  // For a list that also shows rows from elsewhere: only those for which this is true are the table's.
  std::function<bool(const Row&)> belongs = {};
  // What a rewrite keeps of a row that `read` leaves out, if anything.
  std::function<std::optional<Values>(_Recordset&)> keep_unread = {};
  // Whenever the list has taken rows from the table: gives them what the table or others have not.
  std::function<void()> complete = [] {};
  // So many of the first columns only number the rows: under another number a row is still the same.
  size_t number_columns = 0;
  // Gives a row from the table what the list shows of it besides, such as a name from a directory. It runs on a worker,
  // and never within a transaction.
  std::function<void(Row&)> look_up = {};
  // For a list whose new rows go first, so that a rewrite does not turn the table round.
  bool last_first = false;
  const char16_t* duplicate_log = nullptr;  // an error line, once, for a table that holds duplicates
};

// For a short list that no BindList keeps, with ConfigPage::BindWhole.
template <class Row>
std::vector<Row> ReadRows(const ListTable<Row>& table) {
  std::vector<Row> rows;
  for (const com::Ptr<_Recordset> records = table.rows.Read(); !records->Eof(); records->MoveNext())
    if (std::optional<Row> row = table.read(*records)) rows.push_back(std::move(*row));
  return rows;
}

template <class Row>
void WriteRows(const ListTable<Row>& table, const std::vector<Row>& rows) {
  table.rows.DeleteAll();
  for (const auto insert = table.rows.Inserter(); const Row& row : rows) insert(table.write(row));
}

// Its `merge`: `own` with what others have added to the table and removed from it since it
// was read.
template <class Row>
std::vector<Row> WithChangesOfOthers(std::vector<Row> own, const std::vector<Row>& read, const std::vector<Row>& now) {
  const std::set<Row> before(read.begin(), read.end()), present(now.begin(), now.end());
  std::erase_if(own, [&](const Row& row) { return before.contains(row) && !present.contains(row); });
  const std::set<Row> listed(own.begin(), own.end());
  std::ranges::copy_if(now, std::back_inserter(own),
                       [&](const Row& row) { return !before.contains(row) && !listed.contains(row); });
  return own;
}

// The same text for rows of the same values.
std::u16string SignatureOf(const Values& values);

}  // namespace console
