/*
 * Creates or checks one table by its catalogue entry, with the connection, the kind and the log
 * that a SchemaConnection holds. Neither function opens a transaction, so a caller that wants
 * several tables to stand or fall together must hold one around the calls.
 */
#include "datalog/schema/tables.h"

#include <algorithm>

#include "datalog/schema/archive/threads.h"

namespace datalog {

bool CreateTable(const SchemaConnection& database, const Table& table) {
  database.log().Info(u"CreateT_%s called...", table.word);
  const auto execute = [&](const std::string& statement) {
    return database.Expect(database.ExecuteNative(statement), kStatementFailed);
  };
  const bool has_trigger = database.is_server() && table.name == archive::kMessageTable;
  // Stops at the first statement that fails. The trigger comes last, as its table must exist by
  // then.
  const bool is_created = std::ranges::all_of(CreateStatements(table, database.kind()), execute) &&
                          (!has_trigger || archive::CreateThreadTrigger(database));
  if (is_created) database.log().Info(u"CreateT_%s succeeded.", table.word);
  return database.Expect(is_created, u"CreateT_%s function failed.", table.word);
}

bool CheckTable(const SchemaConnection& database, const Table& table) {
  database.log().Info(u"CheckT_%s called...", table.word);
  const com::Ptr<_Recordset> columns = database.OpenColumnsSchema(table.name);
  const bool is_whole = std::ranges::all_of(table.columns, [&](const Column& column) {
    // A column that this kind lacks is passed over. The first mismatch ends the search, so only
    // one column is logged.
    return !column.ExistsOn(database.kind()) ||
           database.Expect(
               database.ColumnFound(columns, table.name, column.name, column.TypeIndicator(database.kind())),
               u"Failed to find [%s]", column.name);
  });
  if (is_whole) database.log().Info(u"CheckT_%s succeeded.", table.word);
  return database.Expect(is_whole, u"CheckT_%s function failed.", table.word);
}

}  // namespace datalog
