/*
 * Opens the quarantine's SQLite file and guards its place: a caller takes the Lock, reads the
 * folder and then opens a Database there.
 */
#include "outside/scanfw/quarantine_file.h"

#include <unistd.h>

#include "platform/ado/collation.h"
#include "platform/com/error.h"
#include "platform/com/last_error.h"
#include "platform/system/clock.h"

namespace scanfw::store {
namespace {

// For some seconds.
int WaitForOthers(void*, int tries) {
  sys::Sleep(10);
  // 500 waits of 10 ms make about five seconds; then SQLite reports the store as busy.
  return tries < 500;
}

}  // namespace

bool MayExist(const std::string& path) {
  // A folder that may not be searched gives another error than ENOENT, and so counts as having the
  // file.
  return access(path.c_str(), F_OK) == 0 || errno != ENOENT;
}

Lock::Lock(DWORD milliseconds) {
  com::CheckSystem(mutex_.is_valid());
  if (!mutex_.Lock(milliseconds))
    throw _com_error(HRESULT_FROM_WIN32(ERROR_TIMEOUT), u"Another program keeps the quarantine locked.");
}

Database::Database(const std::string& path) {
  if (sqlite3_open_v2(path.c_str(), &handle_, SQLITE_OPEN_READWRITE, nullptr) != SQLITE_OK) {
    // SQLite keeps the error's text in the handle, so it is read before the handle is closed.
    const sqlite::Error error(handle_);
    sqlite3_close(handle_);
    throw error;
  }
  sqlite3_busy_handler(handle_, WaitForOthers, nullptr);
  ado::AddTextRules(handle_);
}

bool Database::HasTable(std::string_view name) const {
  const sqlite::Statement statement(handle_, "SELECT 1 FROM sqlite_schema WHERE name = ?");
  return sqlite::Rows(statement, name).Next();
}

}  // namespace scanfw::store
