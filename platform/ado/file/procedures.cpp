// A file's stored queries, which lie in a table of their own, and the look-ups of its schema, which hide that table.
#include "platform/ado/file/file_provider.h"
#include "platform/ado/file/values.h"
#include "platform/com/error.h"
#include "platform/text/convert.h"

namespace ado {
namespace {

// The subquery shared by three look-ups. An empty @name lets every shown table and view through.
// However often @name occurs, it is one parameter and takes one value.
#define SHOWN_TABLES                                                                          \
  "(SELECT name, upper(type) AS kind FROM sqlite_schema WHERE type IN ('table', 'view') AND " \
  "name NOT LIKE 'sqlite[_]%' AND name <> '_procedures' AND (@name = '' OR name = @name COLLATE NOCASE))"
constexpr char kTables[] = "SELECT name AS TABLE_NAME, kind AS TABLE_TYPE FROM " SHOWN_TABLES " ORDER BY 1";
constexpr char kViews[] = "SELECT name AS TABLE_NAME FROM " SHOWN_TABLES " WHERE kind = 'VIEW' ORDER BY 1";
constexpr char kColumns[] =
    "SELECT t.name AS TABLE_NAME, c.name AS COLUMN_NAME, type_indicator(c.type) AS DATA_TYPE FROM " SHOWN_TABLES
    " AS t, pragma_table_info(t.name) AS c ORDER BY 1, c.cid";
#undef SHOWN_TABLES
constexpr char kProcedures[] =
    "SELECT name AS PROCEDURE_NAME FROM _procedures WHERE @name = '' OR name = @name ORDER BY 1";
// Stands in while the table _procedures does not exist, since naming it would fail. It has the
// same column and the same parameter but gives no rows.
constexpr char kNoProcedures[] = "SELECT @name AS PROCEDURE_NAME WHERE 0";

com::Variant ValueOf(std::string_view text) {
  return com::Variant(text::FromUtf8(text));
}

}  // namespace

std::string_view FileProvider::QueryOf(Schema schema) const {
  if (schema == Schema::kProcedures) return HasProcedures() ? kProcedures : kNoProcedures;
  return schema == Schema::kColumns ? kColumns : schema == Schema::kViews ? kViews : kTables;
}

bool FileProvider::HasProcedures() const {
  return Step(Prepared("SELECT 1 FROM sqlite_schema WHERE name = '_procedures'").get());
}

// Counted from 0, the words are CREATE, PROCEDURE, the name, AS, and the query from word 4 on. A
// size of exactly 4 means that nothing follows AS.
void FileProvider::CreateProcedure(const SqlText& statement) {
  constexpr size_t kName = 2, kQuery = 4;
  if (!statement.Is(kQuery - 1, "AS") || statement.size() == kQuery) {
    throw _com_error(kBadStatement, u"A procedure is made by CREATE PROCEDURE name AS query.");
  }
  // The table is made with the first procedure. Its key ignores case, so a second procedure whose
  // name differs only in case is refused by the INSERT.
  Execute("CREATE TABLE IF NOT EXISTS _procedures (name TEXT COLLATE NOCASE PRIMARY KEY, query TEXT)");
  Execute("INSERT INTO _procedures VALUES (?, ?)",
          {ValueOf(statement.NameAt(kName)), ValueOf(statement.Span(kQuery, statement.size() - 1))});
}

void FileProvider::DropProcedure(const std::string& name) {
  // Called only for its exception: a DELETE that finds no row would succeed silently, and without
  // the table it would fail with a less helpful message.
  QueryOfProcedure(name);
  Execute("DELETE FROM _procedures WHERE name = ?", {ValueOf(name)});
}

std::string FileProvider::QueryOfProcedure(const std::string& name) {
  if (HasProcedures()) {
    const StatementInUse query = Prepared("SELECT query FROM _procedures WHERE name = ?");
    Bind(query.get(), 1, ValueOf(name));
    // The text belongs to the statement and is gone once that is reset, so it is copied into a
    // string first.
    if (Step(query.get()))
      return std::string(text::View(reinterpret_cast<const char*>(sqlite3_column_text(query.get(), 0))));
  }
  throw _com_error(kBadStatement, u"There is no procedure \"" + text::FromUtf8(name) + u"\".");
}

}  // namespace ado
