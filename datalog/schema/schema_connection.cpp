#include "datalog/schema/schema_connection.h"

namespace datalog {
namespace {

// The lock's number is arbitrary, and the same for all versions of the suite. At a stricter level, which a database may
// have for its default, the transaction would not see what was created while it waited.
constexpr char kLockSchema[] =
    "SET TRANSACTION ISOLATION LEVEL READ COMMITTED; SELECT pg_advisory_xact_lock(5869713148215095040)";

}  // namespace

SchemaConnection::SchemaConnection(const CDatalogLogContext& log, const BackendSettings& backend,
                                   const ado::Options& options)
    : log_(log), kind_(backend.kind), connection_(ado::NewConnection(options)) {
  log_.Info(u"Connecting to database on server...");
  connection_->Open(backend.ConnectionString());
  log_.Info(u"Connection opened.");
}

// A file's transaction keeps all other writers out by itself.
std::unique_ptr<ado::Transaction> SchemaConnection::BeginChange() const {
  auto transaction = std::make_unique<ado::Transaction>(connection_);
  if (is_server()) connection_->ExecuteNative(kLockSchema);
  return transaction;
}

bool SchemaConnection::TableFound(std::u16string_view name) const {
  log_.Info(u"Calling TableFound [%s]", name);
  const com::Ptr<_Recordset> tables = connection_->OpenSchema(ado::Schema::kTables, name);
  while (!tables->Eof() && tables->Field(u"TABLE_NAME").Text() != name) tables->MoveNext();
  log_.Info(u"TableFound [%s]", tables->Eof() ? u"FALSE" : u"TRUE");
  return !tables->Eof();
}

bool SchemaConnection::ProcedureFound(std::u16string_view name) const {
  return !connection_->OpenSchema(ado::Schema::kProcedures, name)->Eof();
}

com::Ptr<_Recordset> SchemaConnection::OpenColumnsSchema(std::u16string_view table) const {
  return connection_->OpenSchema(ado::Schema::kColumns, table);
}

bool SchemaConnection::ColumnFound(const com::Ptr<_Recordset>& columns, std::u16string_view table,
                                   std::u16string_view column, LONG type_indicator) const {
  if (columns->RecordCount() == 0) return false;
  for (columns->MoveFirst(); !columns->Eof(); columns->MoveNext()) {
    if (columns->Field(u"TABLE_NAME").Text() != table || columns->Field(u"COLUMN_NAME").Text() != column) continue;
    const LONG found = columns->Field(u"DATA_TYPE").Number();
    if (found == type_indicator) return true;
    log_.Info(u"Variable type [%u]", found);
  }
  return false;
}

bool SchemaConnection::ExecuteSQLCommand(std::u16string_view statement) const {
  return Execute([&] { connection_->Execute(statement); });
}

bool SchemaConnection::ExecuteNative(std::string_view script) const {
  return Execute([&] { connection_->ExecuteNative(script); });
}

bool SchemaConnection::Execute(const std::function<void()>& statement) const {
  try {
    log_.Info(u"Executing SQL command on table...");
    statement();
    log_.Info(u"SQL command executed successfully.");
    return true;
  } catch (const _com_error& error) {
    log_.LogComError(error);
    log_.Error(u"General exception in ExecuteSQLCommand");
    return false;
  }
}

LONG SchemaConnection::ReadVersion(const char16_t* identity) const {
  const char16_t* const table = VersionTable().name;
  if (!TableFound(table)) {
    log_.Info(u"Version information table [%s] not found. Assuming database version is zero.", table);
    return 0;
  }
  log_.Info(u"Querying for database version information [SELECT * FROM %s WHERE (id LIKE '%s')]", table, identity);
  const com::Ptr<_Recordset> row = ado::NewCommand(connection_, text::Format(u"SELECT * FROM %s WHERE id = ?", table))
                                       ->Execute({com::Variant(identity)});
  if (!row->Eof()) return row->Field(u"version").Number();
  log_.Info(u"Version information record for current database id was not found. Assuming database version is zero.");
  return 0;
}

bool SchemaConnection::WriteVersion(const char16_t* identity, LONG version) const {
  log_.Info(u"WriteVersion called [0x%.8x], [%s], [%i]...", reinterpret_cast<uintptr_t>(connection_.get()), identity,
            version);
  const char16_t* const table = VersionTable().name;
  const auto rows_changed_by = [&](const char16_t* statement) {
    LONG rows = 0;
    ado::NewCommand(connection_, text::Format(statement, table))
        ->Execute({com::Variant(version), com::Variant(identity)}, &rows);
    return rows;
  };
  try {
    if (!TableFound(table)) {
      log_.Info(u"Version information table [%s] not found. Returning FALSE.", table);
      return false;
    }
    if (rows_changed_by(u"UPDATE %s SET version = ? WHERE id = ?") == 0) {
      log_.Info(u"Version information record for current database id was not found. Adding record...");
      rows_changed_by(u"INSERT INTO %s (version, id) VALUES (?, ?)");
    }
    log_.Info(u"WriteVersion succeeded.");
    return true;
  } catch (const _com_error& error) {
    log_.LogComError(error);
    log_.Error(u"General exception in WriteVersion.");
    return false;
  }
}

}  // namespace datalog
