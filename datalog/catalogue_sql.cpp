// The catalogue's tables in the SQL of a file and of a server.
#include <set>

#include "datalog/catalogue.h"
#include "datalog/connection_texts.h"
#include "platform/ado/sql.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

namespace datalog {
namespace {

struct Declaration {
  const char* text;
  LONG indicator;
};
struct Declarations {
  ColumnType type;
  Declaration file, server;
};
constexpr Declarations kDeclarations[] = {
    {ColumnType::kDate, {"DATETIME", 7}, {"timestamp", 135}},
    {ColumnType::kText, {"TEXT(255) COLLATE NOCASE", 130}, {"citext COLLATE \"C\"", 130}},
    {ColumnType::kLongText, {"LONGTEXT COLLATE NOCASE", 130}, {"citext COLLATE \"C\"", 130}},
    {ColumnType::kPlainText, {"TEXT(255) COLLATE NOCASE", 130}, {"text", 129}},
    {ColumnType::kLongPlainText, {"LONGTEXT COLLATE NOCASE", 130}, {"text", 129}},
    {ColumnType::kInteger, {"INTEGER", 3}, {"integer", 3}},
    {ColumnType::kDouble, {"DOUBLE", 5}, {"double precision", 5}},
    {ColumnType::kThreadId, {"DECIMAL(28,0)", 131}, {"integer", 3}},
    {ColumnType::kFlag, {"YESNO", 11}, {"boolean", 11}},
    {ColumnType::kByte, {"BYTE", 17}, {"smallint", 17}},
    {ColumnType::kBytes, {"LONGBINARY", 128}, {"bytea", 128}},
    {ColumnType::kRowVersion, {"LONGBINARY", 128}, {"bytea", 128}},
};

const Declaration& DeclarationOf(ColumnType type, BackendKind kind) {
  const Declarations& both = *std::ranges::find(kDeclarations, type, &Declarations::type);
  return kind == BackendKind::kFile ? both.file : both.server;
}

std::string ColumnClause(const Column& column, BackendKind kind) {
  std::string clause = ado::Quote(text::ToUtf8(column.name)) + " " + DeclarationOf(column.type, kind).text;
  if (column.flags & kNotNull) clause += " NOT NULL";
  if (kind == BackendKind::kServer && (column.flags & kZeroOnServer)) clause += " DEFAULT '0'";
  return clause;
}

// A file takes a large value piece by piece only into a table's last column.
std::string TableStatement(const Table& table, BackendKind kind) {
  std::vector<Column> columns = table.columns;
  if (kind == BackendKind::kFile) {
    std::ranges::stable_partition(columns, [](const Column& column) { return column.type != ColumnType::kBytes; });
  }
  std::string clauses;
  for (const Column& column : columns) {
    if (column.ExistsOn(kind)) clauses += (clauses.empty() ? "" : ", ") + ColumnClause(column, kind);
  }
  return text::Format("CREATE TABLE %S (%s)", table.name, clauses);
}

std::string IndexStatement(const Table& table, const Index& index, BackendKind kind) {
  const std::string name = text::Format("%S_%s", table.name, index.name);
  if (index.is_key && kind == BackendKind::kServer) {
    return text::Format("ALTER TABLE %S ADD CONSTRAINT %s PRIMARY KEY (%s)", table.name, name, index.columns);
  }
  return text::Format("CREATE %sINDEX %s ON %S (%s)", index.is_key ? "UNIQUE " : "", name, table.name, index.columns);
}

// The sequence goes when its table does.
std::string RowVersionStatements(const Table& table, const Column& column) {
  const std::string sequence = text::Format("%S_%S_seq", table.name, column.name);
  return text::Format("CREATE SEQUENCE %s OWNED BY %S.%S; ALTER TABLE %S ALTER %S SET DEFAULT int8send(nextval('%s'))",
                      sequence, table.name, column.name, table.name, column.name, sequence);
}

}  // namespace

LONG Column::TypeIndicator(BackendKind kind) const {
  return DeclarationOf(type, kind).indicator;
}

std::vector<std::string> CreateStatements(const Table& table, BackendKind kind) {
  if (!table.ExistsOn(kind)) return {};
  std::vector<std::string> statements = {TableStatement(table, kind)};
  for (const Column& column : table.columns) {
    if (column.type == ColumnType::kRowVersion && column.ExistsOn(kind)) {
      statements.push_back(RowVersionStatements(table, column));
    }
  }
  for (const Index& index : kind == BackendKind::kFile ? table.file_indexes : table.server_indexes) {
    statements.push_back(IndexStatement(table, index, kind));
  }
  return statements;
}

std::vector<std::string> AddColumnStatements(const Table& table, BackendKind kind,
                                             const com::Ptr<_Recordset>& present) {
  std::set<std::u16string> names;
  for (; !present->Eof(); present->MoveNext()) names.insert(present->Field(u"COLUMN_NAME").Text());
  std::vector<std::string> statements;
  for (Column column : table.columns) {
    if (names.empty() || names.contains(column.name) || !column.ExistsOn(kind)) continue;
    column.flags &= ~kNotNull;
    const bool is_text = column.copy == Copy::kText || column.copy == Copy::kText254;
    statements.push_back(text::Format("ALTER TABLE %S ADD %s%s", table.name, ColumnClause(column, kind),
                                      is_text ? " DEFAULT ' '" : ""));  // as a transfer writes an empty one
  }
  return statements;
}

void CreateCacheTemplate(const std::string& path) {
  std::string script = "BEGIN;";
  for (const Group& group : Groups()) {
    for (const Table& table : group.tables) {
      if (table.IsCached()) script += TableStatement(table, BackendKind::kFile) + ";";
    }
  }
  ado::CreateDatabase(path);
  const com::Ptr<_Connection> cache = ado::NewConnection();
  cache->Open(FileConnectionString(text::FromUtf8(path)));
  cache->ExecuteNative(script + "COMMIT; PRAGMA journal_mode = WAL");
}

}  // namespace datalog
