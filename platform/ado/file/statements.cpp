/*
 * Prepares an SQL text once and hands out the same statement when the text comes again; the
 * deleter of StatementInUse resets it for the next user.
 */
#include "platform/ado/file/statements.h"

#include "platform/ado/ado.h"
#include "platform/ado/file/values.h"
#include "platform/com/error.h"

namespace ado {

constexpr size_t kMostKept = 128;

void StatementReset::operator()(sqlite3_stmt* statement) const {
  sqlite3_reset(statement);
  sqlite3_clear_bindings(statement);
}

StatementInUse Statements::Get(sqlite3* database, const std::string& sql) {
  if (const auto kept = by_text_.find(sql); kept != by_text_.end()) return StatementInUse(kept->second.handle());
  sqlite::Statement statement;
  try {
    statement = sqlite::Statement(database, sql);
  } catch (const sqlite::Error&) {
    Fail(database);
  }
  // SQLite prepares only the first statement, so "SELECT 1; SELECT 2" comes back shorter than it
  // was. A mere comment yields no handle.
  if (!statement.handle() || sqlite3_sql(statement.handle()) != sql) {
    throw _com_error(kInvalidArgument, u"A command holds exactly one SQL statement.");
  }
  // This destroys every kept statement, so none may be in use now.
  if (by_text_.size() == kMostKept) Clear();
  return StatementInUse(by_text_.emplace(sql, std::move(statement)).first->second.handle());
}

}  // namespace ado
