#include "datalog/log/cache.h"

#include "datalog/connection_texts.h"
#include "platform/text/convert.h"

namespace datalog {
namespace {

// An older version may have made the cache, and its records still wait there.
void AddMissingColumns(const com::Ptr<_Connection>& cache) {
  for (const Group& group : Groups()) {
    for (const Table& table : group.tables) {
      if (!table.IsCached()) continue;
      const com::Ptr<_Recordset> present = cache->OpenSchema(ado::Schema::kColumns, table.name);
      for (const std::string& statement : AddColumnStatements(table, BackendKind::kFile, present)) {
        cache->ExecuteNative(statement);
      }
    }
  }
}

}  // namespace

com::Ptr<_Connection> ConnectToCache(const std::string& path, ado::Options options) {
  com::Ptr<_Connection> connection = ado::NewConnection(std::move(options));
  connection->Open(FileConnectionString(text::FromUtf8(path)));
  connection->ExecuteNative("PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL");
  AddMissingColumns(connection);
  return connection;
}

Cache::Cache(const CDatalogLogContext& log, const std::string& path, ado::Options options) : log_(log) {
  log_.Info(u"Opening [%s] database.", FileConnectionString(text::FromUtf8(path)));
  connection_ = ConnectToCache(path, std::move(options));
  transaction_.emplace(log_, path, connection_);
  try {
    const ado::Transaction trial(connection_);  // a file of another account opens too, but takes no record
    connection_->ExecuteNative("PRAGMA user_version = 1");
    OpenDatalogCacheRecordSets();
  } catch (const _com_error&) {
    log_.Error(u"OpenDatalogCacheRecordSets failed.");
    throw;
  }
}

Cache::~Cache() {
  transaction_.reset();
  CloseDatalogCacheRecordSets();
  log_.Info(u"Closing m_pConnection.");
  connection_.Reset();
  log_.Info(u"m_pConnection closed successfully.");
}

void Cache::OpenDatalogCacheRecordSets() {
  log_.Info(u"OpenDatalogCacheRecordSets [%i] called...", log_.instance());
  for (const Group& group : Groups()) {
    for (const Table& table : group.tables) {
      if (group.instance != log_.instance() || !table.IsCached()) continue;
      log_.Info(u"Opening %s", table.recordset);
      const com::Ptr<_Recordset> rows = ado::NewRecordset();
      rows->Open(text::Format(u"SELECT * FROM %s WHERE 1=0", table.name), connection_, ado::Lock::kAppendOnly);
      recordsets_.emplace_back(&table, rows);
      log_.Info(u"Opened ok.");
    }
  }
  log_.Info(u"OpenDatalogCacheRecordSets succeeded.");
}

void Cache::CloseDatalogCacheRecordSets() {
  log_.Info(u"CloseDatalogCacheRecordSets [%i] called...", log_.instance());
  for (auto& [table, rows] : recordsets_) {
    rows.Reset();
    log_.Info(u"Closed %s", table->recordset);
  }
  log_.Info(u"CloseDatalogCacheRecordSets succeeded.");
}

_Recordset& Cache::RowsOf(std::u16string_view name) const {
  for (const auto& [table, rows] : recordsets_) {
    if (name == table->name) return *rows;
  }
  throw _com_error(ado::kItemNotFound);
}

}  // namespace datalog
