/*
 * Turns calls about tables, columns and indexes into SQL for SQLite and reads the layout back from
 * SQLite's own catalogue, so no second record has to be kept in step. SQL can't bind the names in
 * a CREATE, ALTER or DROP, so these go through Quote into the text, while lookups bind them as
 * values. Refusals leave as a thrown Failure.
 */
#include "platform/ese/schema.h"

#include "platform/ese/failure.h"
#include "platform/text/escape.h"
#include "platform/text/join.h"

namespace ese {
namespace {

bool Exists(Connection& connection, std::string_view type, std::string_view name) {
  // With '/' as the escape the underscore is a plain character, so SQLite's own objects, such as
  // the sqlite_sequence that AUTOINCREMENT brings, count as absent.
  sqlite::Rows rows(connection.Prepare("SELECT 1 FROM sqlite_schema WHERE type = ? AND name = ? COLLATE NOCASE"
                                       " AND name NOT LIKE 'sqlite/_%' ESCAPE '/'"),
                    type, name);
  return rows.Next();
}

// SQLite wants index names unique over the whole file, so "Seek" on two tables needs two names,
// such as Triplets.Seek.
std::string QualifiedIndex(std::string_view table, std::string_view index) {
  return std::string(table) + "." + std::string(index);
}

}  // namespace

std::string Quote(std::string_view name) {
  // A NUL would cut the SQL text short.
  if (name.empty() || name.find('\0') != name.npos) throw Failure{JET_errInvalidName};
  return '"' + text::Doubled(name, "\"") + '"';
}

void CreateTable(Connection& connection, std::string_view table) {
  if (Exists(connection, "table", table)) throw Failure{JET_errObjectExists};
  connection.Write("CREATE TABLE " + Quote(table) + " (rowid INTEGER PRIMARY KEY AUTOINCREMENT)");
}

void DeleteTable(Connection& connection, std::string_view table) {
  CheckTable(connection, table);
  connection.Write("DROP TABLE " + Quote(table));
}

void CheckTable(Connection& connection, std::string_view table) {
  if (!Exists(connection, "table", table)) throw Failure{JET_errObjectNotFound};
}

std::vector<JET_COLUMNINFO> ReadColumns(Connection& connection, std::string_view table) {
  constexpr LONGLONG kGenerated = 2;
  std::vector<JET_COLUMNINFO> columns;
  // Our rowid column has cid 0. It takes xinfo because table_info leaves out generated columns,
  // which is what AddColumn makes for auto_increment.
  sqlite::Rows rows(connection.Prepare("SELECT cid, name, hidden FROM pragma_table_xinfo(?) WHERE cid > 0"), table);
  while (rows.Next())
    columns.push_back({std::string(rows.Text(1)), JET_COLUMNID(rows.Number(0)), rows.Number(2) == kGenerated});
  return columns;
}

void AddColumn(Connection& connection, std::string_view table, std::string_view column,
               const JET_COLUMNDEF& definition) {
  const std::string name = Quote(column);
  std::string sql = "ALTER TABLE " + Quote(table) + " ADD COLUMN " + name;
  if (definition.auto_increment) {
    sql += " INTEGER GENERATED ALWAYS AS (rowid)";
  } else {
    // The cast makes length count bytes, so "é" is 2. An empty text fails the check but NULL
    // passes it, hence the separate NOT NULL.
    sql +=
        " TEXT CHECK (length(CAST(" + name + " AS BLOB)) BETWEEN 1 AND " + std::to_string(definition.max_bytes) + ")";
    if (definition.not_null) sql += " NOT NULL";
  }
  connection.Write(sql);
}

void CreateIndex(Connection& connection, std::string_view table, std::string_view index,
                 std::span<const std::string_view> columns) {
  const std::string name = QualifiedIndex(table, index);
  if (Exists(connection, "index", name)) throw Failure{JET_errObjectExists};
  const std::string list = text::Join(columns, ", ", Quote);
  connection.Write("CREATE INDEX " + Quote(name) + " ON " + Quote(table) + " (" + list + ")");
}

std::string IndexName(std::string_view table, std::string_view index) {
  return Quote(QualifiedIndex(table, index));
}

std::vector<JET_COLUMNID> ReadIndex(Connection& connection, std::string_view table, std::string_view index) {
  std::vector<JET_COLUMNID> columns;
  sqlite::Rows rows(connection.Prepare("SELECT cid FROM pragma_index_info(?)"), QualifiedIndex(table, index));
  while (rows.Next()) columns.push_back(JET_COLUMNID(rows.Number(0)));
  if (columns.empty()) throw Failure{JET_errIndexNotFound};
  return columns;
}

}  // namespace ese
