// The local cache files. They keep a write-ahead log that is not flushed at a commit: a row that is stored survives the
// end of its process, and a power failure may cost the newest rows, but never the file.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "datalog/catalogue.h"
#include "datalog/log/shared_transaction.h"
#include "datalog/log_context.h"
#include "platform/ado/ado.h"
#include "platform/com/error.h"

namespace datalog {

// Raises a _com_error.
com::Ptr<_Connection> ConnectToCache(const std::string& path, ado::Options options = {});

// A cache that is open for appending to the tables of the log's instance.
class Cache {
 public:
  Cache(const CDatalogLogContext& log, const std::string& path, ado::Options options = {});  // raises a _com_error
  ~Cache();
  Cache(const Cache&) = delete;
  Cache& operator=(const Cache&) = delete;

  SharedTransaction& transaction() { return *transaction_; }
  _Recordset& RowsOf(std::u16string_view table) const;

 private:
  void OpenDatalogCacheRecordSets();
  void CloseDatalogCacheRecordSets();

  const CDatalogLogContext& log_;
  com::Ptr<_Connection> connection_;
  std::optional<SharedTransaction> transaction_;
  std::vector<std::pair<const Table*, com::Ptr<_Recordset>>> recordsets_;
};

// Whether the file is there. A missing one is copied from the template beside it.
bool CheckDatalogCache(const CDatalogLogContext& log, const std::string& path);

// Whether the file opens. One that doesn't for a minute is set aside and replaced, unless it is only locked or
// the disk is full.
bool CheckDatalogCacheForCorruption(const CDatalogLogContext& log, const std::string& path,
                                    const std::function<bool()>& is_cancelled);

// Whether the failure comes from damage in the file.
bool IsMalformed(const _com_error& error);

// Damage deep in a file shows only to whoever reads all its rows. Sets the cache aside and replaces it, if that is what
// the failure came from. Nobody may have it open.
void ReplaceIfDamaged(const CDatalogLogContext& log, const std::string& path, const _com_error& failure,
                      const std::function<bool()>& is_cancelled);

// Local time as "20261226090500", for the names of files that are set aside.
std::string TimeStamp();

}  // namespace datalog
