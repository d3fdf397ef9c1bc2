// Getting a logging database ready for a transfer: a file is made when it is missing and set aside when it is full, and
// the tables are created and checked.
#pragma once

#include <map>
#include <set>
#include <string>

#include "datalog/backend_settings.h"

namespace datalog {

struct Backend {
  com::Ptr<_Connection> connection;  // null after a failure, which has been logged
  BackendKind kind = BackendKind::kFile;
};

class BackendConnector {
 public:
  BackendConnector(const CDatalogLogContext& log, ado::Options options) : log_(log), options_(std::move(options)) {}

  Backend GetBackendDBConnection(LONG database_id);
  // Since the last call; true at the first.
  bool BackendSettingsChanged(LONG database_id);

  // The old and the new name of each file that was set aside.
  const std::u16string& renamed() const { return renamed_; }
  void ForgetRenamed() { renamed_.clear(); }

 private:
  bool PrepareFile(LONG database_id, const BackendSettings& settings);
  bool SetAside(LONG database_id, const std::string& path, const BackendSettings& settings);
  void TakeLatestRecords(const com::Ptr<_Connection>& database, const std::string& from) const;
  bool PrepareSchema(LONG database_id, const BackendSettings& settings) const;
  bool HasTables(const BackendSettings& settings) const;
  com::Ptr<_Connection> Connect(const BackendSettings& settings) const;
  void TellOfServer(LONG database_id, const std::string& fault);

  const CDatalogLogContext& log_;
  const ado::Options options_;
  std::map<LONG, BackendSettings> last_settings_;
  std::set<LONG> out_of_reach_;
  std::u16string renamed_;
  std::string set_aside_;  // the file whose latest records its successor still lacks
};

}  // namespace datalog
