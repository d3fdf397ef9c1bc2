#include "datalog/schema/manage_backend_database.h"

#include <algorithm>

#include "datalog/schema/archive/queries.h"
#include "datalog/schema/archive/upgrades.h"
#include "datalog/schema/tables.h"

namespace datalog {
namespace {

using archive::Missing;

bool IsArchive(const Group& group) {
  return group.instance == kArchiveInstance;
}

bool HasAnyOf(const SchemaConnection& database, const Group& group) {
  const auto is_there = [&](const Table& table) {
    return table.ExistsOn(database.kind()) && database.TableFound(table.name);
  };
  return std::ranges::any_of(group.tables, is_there) ||
         (IsArchive(group) && archive::CheckArchiverQueries(database) != Missing::kAll);
}

// A server's text columns are of a type that comes with an extension.
bool PrepareTypes(const SchemaConnection& database) {
  return !database.is_server() ||
         database.Expect(database.ExecuteNative("CREATE EXTENSION IF NOT EXISTS citext"), kStatementFailed);
}

bool CreateGroup(const SchemaConnection& database, const Group& group) {
  if (group.tables.empty()) return true;
  return PrepareTypes(database) &&
         std::ranges::all_of(group.tables, [&](const Table& table) { return CreateTable(database, table); }) &&
         (!IsArchive(group) ||
          database.Expect(archive::CreateArchiverQueries(database), u"CreateArchiverQueries function failed.")) &&
         database.Expect(database.WriteVersion(group.identity, group.latest_version), u"WriteVersion function failed.");
}

bool CheckGroup(const SchemaConnection& database, const Group& group) {
  const auto is_sound = [&](const Table& table) {
    return !table.ExistsOn(database.kind()) || (database.TableFound(table.name) && CheckTable(database, table));
  };
  return std::ranges::all_of(group.tables, is_sound) &&
         (!IsArchive(group) || database.Expect(archive::CheckArchiverQueries(database) == Missing::kNone,
                                               u"CheckArchiverQueries function failed."));
}

bool CompleteGroup(const SchemaConnection& database, const Group& group) {
  const std::unique_ptr<ado::Transaction> change = database.BeginChange();
  for (const Table& table : group.tables) {
    for (const std::string& statement :
         AddColumnStatements(table, database.kind(), database.OpenColumnsSchema(table.name))) {
      if (!database.Expect(database.ExecuteNative(statement), kStatementFailed)) return false;
    }
  }
  change->Commit();
  return true;
}

// The queries go first: a server keeps a table that a view reads.
bool DeleteGroup(const SchemaConnection& database, const Group& group) {
  const auto drop = [&](const Table& table) {
    return !database.TableFound(table.name) ||
           database.Expect(database.ExecuteSQLCommand(text::Format(u"DROP TABLE [%s]", table.name)), kStatementFailed);
  };
  const std::unique_ptr<ado::Transaction> change = database.BeginChange();
  if (IsArchive(group) &&
      !database.Expect(archive::DeleteArchiverQueries(database), u"DeleteArchiverQueries function failed.")) {
    return false;
  }
  if (!std::ranges::all_of(group.tables, drop)) return false;
  change->Commit();
  return true;
}

}  // namespace

CManageBackendDatabase::CManageBackendDatabase(const CDatalogLogContext& log, ado::Options options)
    : log_(log), options_(std::move(options)) {
  log_.Info(u"Creating CManageBackendDatabase instance...");
  log_.Info(u"CManageBackendDatabase instance created.");
}

std::optional<Versions> CManageBackendDatabase::CheckVersion(LONG database_id, const BackendSettings& backend) const {
  log_.Info(u"CheckVersion called...");
  std::optional<Versions> versions;
  Run(u"CheckVersion", database_id, backend, [&](const SchemaConnection& database, const Group& group) {
    versions = {database.ReadVersion(group.identity), group.latest_version};
    log_.Info(u"Backend database version [%i] Latest database version [%i].", versions->stored, versions->latest);
    return true;
  });
  return versions;
}

Creation CManageBackendDatabase::CreateTables(LONG database_id, const BackendSettings& backend) const {
  log_.Info(u"CreateTables called...");
  Creation creation = Creation::kFailed;
  Run(u"CreateTables", database_id, backend, [&](const SchemaConnection& database, const Group& group) {
    const std::unique_ptr<ado::Transaction> change = database.BeginChange();
    if (!database.TableFound(VersionTable().name)) {
      if (!PrepareTypes(database) || !CreateTable(database, VersionTable())) return false;
    }
    const bool is_present = HasAnyOf(database, group);
    if (!is_present && !CreateGroup(database, group)) return false;
    change->Commit();
    creation = is_present ? Creation::kPresent : Creation::kCreated;
    return true;
  });
  return creation;
}

bool CManageBackendDatabase::CheckSchema(LONG database_id, const BackendSettings& backend) const {
  log_.Info(u"CheckSchema called...");
  return Run(u"CheckSchema", database_id, backend, CheckGroup);
}

bool CManageBackendDatabase::AddMissingColumns(LONG database_id, const BackendSettings& backend) const {
  log_.Info(u"AddMissingColumns called...");
  return Run(u"AddMissingColumns", database_id, backend, CompleteGroup);
}

bool CManageBackendDatabase::DeleteTables(LONG database_id, const BackendSettings& backend) const {
  log_.Info(u"DeleteTables called...");
  return Run(u"DeleteTables", database_id, backend, DeleteGroup);
}

bool CManageBackendDatabase::UpgradeDatabase(LONG database_id, const BackendSettings& backend,
                                             const Versions& versions) const {
  log_.Info(u"UpgradeDatabase called... [%s], [%i], [%i]", GroupOf(database_id).identity, versions.stored,
            versions.latest);
  return Run(u"UpgradeDatabase", database_id, backend, [&](const SchemaConnection& database, const Group& group) {
    if (!IsArchive(group) || archive::Upgrade(database, group, versions.stored)) return true;
    log_.Info(u"UpgradeDatabase failed.");
    return false;
  });
}

bool CManageBackendDatabase::Run(const char16_t* operation, LONG database_id, const BackendSettings& backend,
                                 const Work& work) const {
  try {
    if (!work(SchemaConnection(log_, backend, options_), GroupOf(database_id))) return false;
    log_.Info(u"%s succeeded.", operation);
    return true;
  } catch (const _com_error& error) {
    log_.LogComError(error);
    log_.Error(u"General exception in %s.", operation);
    return false;
  }
}

// There is nothing to do for a database without a group.
const Group& CManageBackendDatabase::GroupOf(LONG database_id) const {
  static const Group kNoTables = {0, 0, u"", 0, {}};
  const Group* const group = FindGroup(log_.instance(), database_id);
  return group ? *group : kNoTables;
}

}  // namespace datalog
