// The storage engine behind the data store: tables of short texts, each file an SQLite database with a write-ahead log.
// Sessions write from several threads at once; each has its own view of the files and is used by one thread at a time.
//
// Handles are ids that are never used twice. A call with one that has ended, or with 0, fails and touches nothing.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/text/types.h"

// What every call returns. Above 0 are warnings, below 0 failures.
using JET_ERR = LONG;
enum : JET_ERR {
  JET_errSuccess = 0,
  JET_wrnColumnNull = 1004,
  JET_wrnDatabaseAttached = 1007,
  JET_wrnDefragAlreadyRunning = 2000,
  JET_wrnDefragNotRunning = 2001,
  JET_errOutOfMemory = -1011,
  JET_errObjectNotFound = -1305,  // no such table
  JET_errRecordNotFound = -1601,
  JET_errFileNotFound = -1811,

  JET_errInternal = -5001,
  JET_errNotRunning = -5002,  // the engine itself
  JET_errAlreadyRunning = -5003,
  JET_errInvalidHandle = -5004,
  JET_errInvalidName = -5005,
  JET_errInTransaction = -5006,
  JET_errNotInTransaction = -5007,
  JET_errUpdateNotPrepared = -5008,
  JET_errNoCurrentRecord = -5009,
  JET_errColumnNotFound = -5010,
  JET_errIndexNotFound = -5011,
  JET_errObjectExists = -5012,  // a table or an index
  JET_errValueRefused = -5013,  // null, empty or too long for its column
  JET_errStatementFailed = -5014,
  JET_errFileExists = -5015,
  JET_errCannotOpenFile = -5016,
  JET_errNotADatabase = -5017,  // or one of another kind
  JET_errDatabaseNotAttached = -5018,
  JET_errDatabaseInUse = -5019,
  JET_errDatabaseLocked = -5020,  // for seconds, by another session or program
  JET_errDatabaseDamaged = -5021,
  JET_errReadOnly = -5022,
  JET_errDiskFull = -5023,
  JET_errDiskFailure = -5024,
};

using JET_SESID = ULONGLONG;
using JET_DBID = ULONGLONG;
using JET_TABLEID = ULONGLONG;
using JET_COLUMNID = ULONG;  // 0 is no column

// There is one engine in a process. Ending it ends all sessions.
PLATFORM_API JET_ERR JetInit();
PLATFORM_API JET_ERR JetTerm();

// The end of a session closes its tables and databases and takes back what it had begun.
PLATFORM_API JET_ERR JetBeginSession(JET_SESID* session);
PLATFORM_API JET_ERR JetEndSession(JET_SESID session);

// Files are attached to the engine, for all sessions; then each session opens them for itself. Attaching never creates
// a file, creating never overwrites one. A file that any session has open cannot be detached.
PLATFORM_API JET_ERR JetAttachDatabase(JET_SESID session, const std::string& path);
PLATFORM_API JET_ERR JetDetachDatabase(JET_SESID session, const std::string& path);
PLATFORM_API JET_ERR JetOpenDatabase(JET_SESID session, const std::string& path, JET_DBID* database);
PLATFORM_API JET_ERR JetCreateDatabase(JET_SESID session, const std::string& path, JET_DBID* database);
PLATFORM_API JET_ERR JetCloseDatabase(JET_DBID database);

// Gives free pages back to the file system, on a thread of the engine. The pass belongs to the file: any session can
// stop it, and the last one that closes the file ends it.
enum JET_DEFRAG { JET_bitDefragmentBatchStart = 1, JET_bitDefragmentBatchStop = 2 };
PLATFORM_API JET_ERR JetDefragment(JET_DBID database, DWORD seconds, JET_DEFRAG action);

// A transaction covers the databases that the session has open. Nobody else writes to them until its end.
PLATFORM_API JET_ERR JetBeginTransaction(JET_SESID session);
PLATFORM_API JET_ERR JetCommitTransaction(JET_SESID session);  // after a failure it still has to be rolled back
PLATFORM_API JET_ERR JetRollback(JET_SESID session);

PLATFORM_API JET_ERR JetCreateTable(JET_DBID database, std::string_view name, JET_TABLEID* table);
PLATFORM_API JET_ERR JetOpenTable(JET_DBID database, std::string_view name, JET_TABLEID* table);
PLATFORM_API JET_ERR JetDeleteTable(JET_DBID database, std::string_view name);
PLATFORM_API JET_ERR JetCloseTable(JET_TABLEID table);

// Texts are bytes and compare byte by byte. An empty one is null.
struct JET_COLUMNDEF {
  ULONG max_bytes = 255;
  bool not_null = false;
  bool auto_increment = false;  // numbers the rows by itself, those that exist too
};
struct JET_COLUMNINFO {
  std::string name;
  JET_COLUMNID id;
  bool auto_increment;
};
PLATFORM_API JET_ERR JetAddColumn(JET_TABLEID table, std::string_view name, const JET_COLUMNDEF& definition,
                                  JET_COLUMNID* column);
PLATFORM_API JET_ERR JetGetTableColumnInfo(JET_TABLEID table, std::vector<JET_COLUMNINFO>* columns);  // as created
PLATFORM_API JET_ERR JetCreateIndex(JET_TABLEID table, std::string_view name,
                                    std::span<const std::string_view> columns);

// An open table has a cursor. Its moves follow the order of insertion or, once there is a current index, that index.
PLATFORM_API JET_ERR JetSetCurrentIndex(JET_TABLEID table, std::string_view name);
PLATFORM_API JET_ERR JetMakeKey(JET_TABLEID table, std::string_view value, bool is_new_key);
PLATFORM_API JET_ERR JetSeek(JET_TABLEID table);  // finds the first row whose indexed values are all those of the key
enum JET_MOVE : LONG {
  JET_MoveFirst = LONG(0x80000000),
  JET_MovePrevious = -1,
  JET_MoveNext = 1,
  JET_MoveLast = 0x7FFFFFFF
};
PLATFORM_API JET_ERR JetMove(JET_TABLEID table, JET_MOVE move);

// The row under the cursor. After a deletion the cursor stands between the neighbours of the deleted row.
PLATFORM_API JET_ERR JetRetrieveColumn(JET_TABLEID table, JET_COLUMNID column, std::string* value);
PLATFORM_API JET_ERR JetDelete(JET_TABLEID table);

// Writing a row: prepare, set columns, update. A replacement changes the row under the cursor, an insertion leaves the
// cursor where it stands.
enum JET_PREP { JET_prepInsert = 0, JET_prepReplace = 2 };
struct JET_SETCOLUMN {
  JET_COLUMNID column;
  std::string_view value;
};
PLATFORM_API JET_ERR JetPrepareUpdate(JET_TABLEID table, JET_PREP kind);
PLATFORM_API JET_ERR JetSetColumns(JET_TABLEID table, std::span<const JET_SETCOLUMN> columns);
PLATFORM_API JET_ERR JetUpdate(JET_TABLEID table);
