/*
 * Rewrites paths inside a SQLite file with UPDATE statements that call back into C++ for each
 * matching value. RewritePaths opens the file, registers the callback as `rewritten`, and runs one
 * statement over the registry's blobs, or one per text column of other files. They share a single
 * transaction that is committed only at the end.
 */
#include "platform/ado/relocation.h"

#include "platform/ado/collation.h"
#include "platform/ado/sql.h"
#include "platform/system/path.h"
#include "platform/system/registry.h"
#include "platform/system/sqlite.h"
#include "platform/text/convert.h"

namespace ado {
namespace {

using Rewrite = std::function<std::string(std::string)>;

// The SQL function. The registry's texts are bytes in UTF-16.
void Rewritten(sqlite3_context* call, int, sqlite3_value** values) {
  const Rewrite& rewrite = *static_cast<const Rewrite*>(sqlite3_user_data(call));
  // Asked before sqlite3_value_blob, since reading a value in another form may change the type
  // that SQLite reports for it.
  const bool is_wide = sqlite3_value_type(values[0]) == SQLITE_BLOB;
  const auto* const start = static_cast<const char*>(sqlite3_value_blob(values[0]));
  const std::string bytes(start, sqlite3_value_bytes(values[0]));
  if (is_wide) {
    // An odd last byte is dropped: 5 bytes give 2 units.
    std::u16string wide(bytes.size() / 2, 0);
    std::memcpy(wide.data(), bytes.data(), 2 * wide.size());
    wide = text::FromUtf8(rewrite(text::ToUtf8(wide)));
    sqlite3_result_blob(call, wide.data(), int(2 * wide.size()), SQLITE_TRANSIENT);
  } else {
    const std::string text = rewrite(bytes);
    sqlite3_result_text(call, text.data(), int(text.size()), SQLITE_TRANSIENT);
  }
}

// The names go into the SQL as they are, so callers quote them where needed. `?1` is the folder
// sought.
std::string Statement(const std::string& table, const std::string& column) {
  return "UPDATE " + table + " SET " + column + " = rewritten(" + column + ") WHERE instr(" + column + ", ?1)";
}

// The list is complete before the first UPDATE runs, so the schema isn't being read while the
// tables change.
std::vector<std::string> StatementsForTextColumns(sqlite3* database) {
  const sqlite::Statement columns(database,
                                  "SELECT t.name, c.name FROM sqlite_schema t, pragma_table_info(t.name) c "
                                  "WHERE t.type = 'table' AND c.type LIKE '%TEXT%'");
  std::vector<std::string> statements;
  for (sqlite::Rows rows(columns); rows.Next();)
    statements.push_back(Statement(Quote(rows.Text(0)), Quote(rows.Text(1))));
  return statements;
}

}  // namespace

void RewritePaths(const std::string& file, const std::string& folder, const Rewrite& rewrite, Lasting lasting) {
  sqlite3* database = nullptr;
  const int opened = sqlite3_open_v2(file.c_str(), &database, SQLITE_OPEN_READWRITE, nullptr);
  // SQLite usually hands out a handle even when opening fails. So the closer comes before the
  // check, and the handle is still open while the error is made from it.
  const std::unique_ptr<sqlite3, int (*)(sqlite3*)> closer(database, sqlite3_close);
  if (opened != SQLITE_OK) throw sqlite::Error(database);
  AddTextRules(database);
  sqlite3_busy_timeout(database, 5000);
  // SQLite keeps only the address of `rewrite`, which is enough because the connection closes
  // before this function returns.
  sqlite3_create_function(database, "rewritten", 1, SQLITE_UTF8, const_cast<Rewrite*>(&rewrite), Rewritten, nullptr,
                          nullptr);
  // Has to precede the transaction, as SQLite refuses to change `synchronous` inside one. A
  // rollback still works from the journal in memory, but a crash may ruin the file.
  if (lasting == Lasting::kNo) sqlite::Execute(database, "PRAGMA synchronous = OFF; PRAGMA journal_mode = MEMORY");

  sqlite::Transaction transaction(database);
  if (sys::FileNameOf(file) == sys::kRegistryFile) {
    const std::u16string wide = text::FromUtf8(folder);
    // Bound as a blob because instr compares bytes only when both sides are blobs. The size is in
    // bytes: a folder of 4 UTF-16 units gives 8.
    sqlite::Rows(sqlite::Statement(database, Statement("entries", "data")), sqlite::Blob{wide.data(), 2 * wide.size()})
        .Next();
  } else {
    for (const std::string& sql : StatementsForTextColumns(database))
      sqlite::Rows(sqlite::Statement(database, sql), folder).Next();
  }
  transaction.Commit();
}

}  // namespace ado
