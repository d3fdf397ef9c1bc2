// The one catalogue of the logging databases: their tables, columns and indexes. Creating, checking, the caches and the
// transfer all go by it.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/ado/ado.h"
#include "platform/text/types.h"

namespace datalog {

enum class BackendKind : LONG { kFile = 0, kServer = 1 };

enum class ColumnType {
  kDate,
  kText,
  kLongText,
  kPlainText,  // which a server compares with regard to case
  kLongPlainText,
  kInteger,
  kDouble,
  kThreadId,
  kFlag,
  kByte,
  kBytes,
  kRowVersion,
};

// How a transfer fills a column.
enum class Copy {
  kNothing,
  kValue,
  kText,     // an empty one becomes a blank
  kText254,  // the same, and cut
  kAttachmentPieces,
  kBodyPieces,
  kTextType,  // the file name extension that goes with the row's `type`
};

enum ColumnFlags : unsigned { kNotNull = 1, kZeroOnServer = 2 /* its default there */, kServerOnly = 4 };

struct Column {
  const char16_t* name;
  ColumnType type;
  Copy copy;
  unsigned flags = 0;

  bool ExistsOn(BackendKind kind) const { return kind == BackendKind::kServer || !(flags & kServerOnly); }
  LONG TypeIndicator(BackendKind kind) const;  // the DATA_TYPE that a schema look-up gives
};

struct Index {
  const char* name;  // behind the table's name
  const char* columns;
  bool is_key = false;
};

struct Table {
  const char16_t* name;
  const char16_t* word;       // "LOG_IN" of CreateT_LOG_IN and CheckT_LOG_IN
  const char16_t* recordset;  // its name in the log; null for a table that no cache has
  std::vector<Column> columns;
  std::vector<Index> file_indexes = {};
  std::vector<Index> server_indexes = {};

  bool ExistsOn(BackendKind kind) const { return columns.front().ExistsOn(kind); }
  bool IsCached() const { return recordset != nullptr; }
};

// What one logging database holds.
struct Group {
  LONG instance;
  LONG database_id;
  const char16_t* identity;  // in the version table
  LONG latest_version;
  std::vector<Table> tables;  // in the order of their creation
};

constexpr LONG kMailInstance = 1;
constexpr LONG kFaxInstance = 20;
constexpr LONG kSmsInstance = 21;
constexpr LONG kArchiveInstance = 40;
constexpr LONG kVirusScanInstance = 60;
constexpr LONG kScanEngineInstance = 61;

std::span<const Group> Groups();
const Group* FindGroup(LONG instance, LONG database_id);  // null for a pair that has none
inline bool IsInstance(LONG instance) {
  return FindGroup(instance, 1) != nullptr;
}
const Table& VersionTable();

// What creates a table and then its indexes, in the kind's own SQL, for ExecuteNative. Nothing for a table that the
// kind doesn't have. A server needs the extension citext first.
std::vector<std::string> CreateStatements(const Table& table, BackendKind kind);

// What gives a table of an older version the columns that it lacks, empty in the rows that are there. `present` is what
// OpenSchema tells of its columns. A file's table should get none behind bytes: it takes those piece by piece only into
// its last column.
std::vector<std::string> AddColumnStatements(const Table& table, BackendKind kind, const com::Ptr<_Recordset>& present);

// Makes the empty cache of which all caches are copies: the tables of all instances, without indexes and keys. Raises a
// _com_error, also when the file exists.
void CreateCacheTemplate(const std::string& path);

}  // namespace datalog
