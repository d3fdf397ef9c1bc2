/*
 * Translates SQLite's result codes into the engine's numbers, so that a caller can tell a full
 * disk from a locked or a damaged database.
 */
#include "platform/ese/failure.h"

namespace ese {

JET_ERR ErrorOf(int sqlite_result) {
  // The low byte is the primary code: SQLITE_BUSY_SNAPSHOT, 517, becomes 5, SQLITE_BUSY.
  switch (sqlite_result & 0xFF) {
    case SQLITE_NOMEM:
      return JET_errOutOfMemory;
    case SQLITE_CONSTRAINT:
      return JET_errValueRefused;
    case SQLITE_NOTADB:
      return JET_errNotADatabase;
    case SQLITE_CORRUPT:
      return JET_errDatabaseDamaged;
    case SQLITE_BUSY:
    case SQLITE_LOCKED:
      return JET_errDatabaseLocked;
    case SQLITE_READONLY:
      return JET_errReadOnly;
    case SQLITE_FULL:
      return JET_errDiskFull;
    case SQLITE_IOERR:
      return JET_errDiskFailure;
    case SQLITE_CANTOPEN:
      return JET_errCannotOpenFile;
    default:
      return JET_errStatementFailed;
  }
}

}  // namespace ese
