// Creates, checks, upgrades and deletes the tables of a logging database. Each operation has a connection of its own
// and logs why it failed. Any number of installations may work on one database at once.
#pragma once

#include <functional>
#include <optional>

#include "datalog/backend_settings.h"

namespace datalog {

class SchemaConnection;

enum class Creation { kCreated = 0, kPresent = 1, kFailed = 2 };

struct Versions {
  LONG stored;
  LONG latest;

  bool IsCurrent() const { return stored == latest; }
};

// The engine instance is the log's. A back end that is a file must exist.
class CManageBackendDatabase {
 public:
  CManageBackendDatabase(const CDatalogLogContext& log, ado::Options options);

  // Nothing when the database could not be read.
  std::optional<Versions> CheckVersion(LONG database_id, const BackendSettings& backend) const;
  // The whole group with its version, or nothing. It counts as present when any of its tables is.
  Creation CreateTables(LONG database_id, const BackendSettings& backend) const;
  bool CheckSchema(LONG database_id, const BackendSettings& backend) const;
  bool AddMissingColumns(LONG database_id, const BackendSettings& backend) const;
  bool DeleteTables(LONG database_id, const BackendSettings& backend) const;  // the version stays
  bool UpgradeDatabase(LONG database_id, const BackendSettings& backend, const Versions& versions) const;

 private:
  using Work = std::function<bool(const SchemaConnection& database, const Group& group)>;

  bool Run(const char16_t* operation, LONG database_id, const BackendSettings& backend, const Work& work) const;
  const Group& GroupOf(LONG database_id) const;

  const CDatalogLogContext& log_;
  const ado::Options options_;
};

}  // namespace datalog
