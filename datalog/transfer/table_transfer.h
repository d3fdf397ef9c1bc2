// Moving the rows of one table from a cache into a logging database, in batches of 50 and the rest of the last record.
// A batch leaves the cache only when the database has committed it, and the database commits it only when it has been
// deleted in the cache, which may be locked, or closed to this account. The cache is locked for no more than the two
// commits. A crash between them, or a lost answer, leaves the batch in both, and a restored backup may bring back more:
// the next transfer then finds their records in the database, and only deletes them.
#pragma once

#include <atomic>
#include <vector>

#include "datalog/transfer/backend_connection.h"

namespace datalog {

class TableTransfer {
 public:
  TableTransfer(const CDatalogLogContext& log, const Table& table, const com::Ptr<_Connection>& cache,
                const Backend& backend, const std::atomic<bool>& is_killed);

  // When the last transfer has emptied the cache, nothing in it can be in the database already. So the look into the
  // database's large tables is left out. Raises a _com_error: E_ABORT when it is killed. The open batch is then rolled
  // back.
  void Run(bool was_emptied);

 private:
  struct ColumnCopy {
    Copy copy;
    ado::Field& from;
    ado::Field& to;
  };

  void OpenBackendTable();
  bool RemoveMovedRecords();
  bool HasMoved(double id) const;
  LONG MoveBatch();
  void CopyColumn(const ColumnCopy& column) const;
  void CopyPieces(const ColumnCopy& column, const char16_t* start, const char16_t* end) const;

  const CDatalogLogContext& log_;
  const Table& table_;
  const com::Ptr<_Connection>& cache_;
  const Backend& backend_;
  const std::atomic<bool>& is_killed_;
  const com::Ptr<_Recordset> batch_ = ado::NewRecordset();  // the cache's first rows
  const com::Ptr<_Recordset> target_ = ado::NewRecordset();
  com::Ptr<_Command> removal_;
  std::vector<ColumnCopy> columns_;
  ULONG moved_ = 0;
};

}  // namespace datalog
