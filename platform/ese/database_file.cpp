#include "platform/ese/database_file.h"

#include "platform/ese/failure.h"
#include "platform/system/error.h"
#include "platform/system/file.h"
#include "platform/system/path.h"
#include "platform/system/successor.h"

namespace ese {
namespace {

constexpr int kBusyMilliseconds = 5000;
constexpr LONGLONG kLargestSize = 1024 * 1024 * 1024;  // what strangers make it grow by must not fill the disk

// Stands in the header of our files and tells them from the other databases of an installation.
constexpr LONGLONG kApplicationId = 0x4A657453;

Database OpenFile(std::string path) {
  if (!path.starts_with('/')) path.insert(0, "./");  // SQLite has names that stand for something else than their file
  sqlite3* handle = nullptr;
  const int result = sqlite3_open_v2(path.c_str(), &handle, SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOMUTEX, nullptr);
  Database database(handle);
  if (result != SQLITE_OK) throw Failure{ErrorOf(result)};
  sqlite3_busy_timeout(handle, kBusyMilliseconds);
  // The name of a missing column is a failure and not a text.
  sqlite3_db_config(handle, SQLITE_DBCONFIG_DQS_DDL, 0, nullptr);
  sqlite3_db_config(handle, SQLITE_DBCONFIG_DQS_DML, 0, nullptr);
  return database;
}

LONGLONG ReadNumber(sqlite3* database, std::string_view sql) {
  const sqlite::Statement statement(database, sql);
  sqlite::Rows rows(statement);
  return rows.Next() ? rows.Number(0) : 0;
}

}  // namespace

Database OpenDatabase(const std::string& path) {
  if (path.empty()) throw Failure{JET_errInvalidName};
  if (!sys::FileExists(path)) throw Failure{JET_errFileNotFound};
  Database database = OpenFile(path);
  if (ReadNumber(database.get(), "PRAGMA application_id") != kApplicationId) throw Failure{JET_errNotADatabase};
  if (sqlite3_db_readonly(database.get(), "main") == 1) throw Failure{JET_errReadOnly};
  ReadNumber(database.get(), "SELECT count(*) FROM sqlite_schema");  // a damaged file shows here
  // The newest rows may be lost when the power fails, but no message waits for the disk.
  sqlite::Execute(database.get(), "PRAGMA synchronous=NORMAL; PRAGMA max_page_count=" +
                                      std::to_string(kLargestSize / ReadNumber(database.get(), "PRAGMA page_size")));
  return database;
}

void CreateDatabase(const std::string& path) {
  if (path.empty()) throw Failure{JET_errInvalidName};
  if (sys::FileExists(path)) throw Failure{JET_errFileExists};
  // A log that outlived its database would be played back into the new one.
  for (const char* rest : {"-wal", "-shm"}) sys::DeleteFile(path + rest);
  sys::Successor file;
  if (!file.Open(sys::FolderOf(path), 0600)) throw Failure{JET_errCannotOpenFile};
  // The new file needs no flushes of SQLite's own: it is flushed before it gets its name.
  sqlite::Execute(OpenFile(file.file().path()).get(),
                  "PRAGMA synchronous=OFF; PRAGMA auto_vacuum=INCREMENTAL; PRAGMA journal_mode=WAL; "
                  "PRAGMA application_id=" +
                      std::to_string(kApplicationId));
  if (file.TakePlace(path, false)) return;
  throw Failure{sys::LastError() == ERROR_ALREADY_EXISTS ? JET_errFileExists : JET_errCannotOpenFile};
}

void WriteLock::lock() {
  timespec end;
  clock_gettime(CLOCK_MONOTONIC, &end);
  end.tv_sec += kBusyMilliseconds / 1000;
  while (sem_clockwait(&free_, CLOCK_MONOTONIC, &end) != 0) {
    if (errno != EINTR) throw Failure{JET_errDatabaseLocked};
  }
}

Database DatabaseFile::Connect() {
  Database database = OpenDatabase(path_);
  const auto tell_pages = [](void* checkpointer, sqlite3*, const char*, int pages) {
    static_cast<Checkpointer*>(checkpointer)->LogHasGrown(pages);
    return SQLITE_OK;
  };
  sqlite3_wal_hook(database.get(), tell_pages, &checkpointer_);
  return database;
}

JET_ERR DatabaseFile::StartDefragmentation(DWORD seconds) {
  const std::lock_guard lock(defragmentation_lock_);
  if (defragmentation_ && defragmentation_->is_running()) return JET_wrnDefragAlreadyRunning;
  defragmentation_.reset();
  defragmentation_ = std::make_unique<Defragmentation>(*this, seconds);
  return JET_errSuccess;
}

JET_ERR DatabaseFile::StopDefragmentation() {
  const std::lock_guard lock(defragmentation_lock_);
  if (!defragmentation_ || !defragmentation_->is_running()) return JET_wrnDefragNotRunning;
  defragmentation_->Stop();
  return JET_errSuccess;
}

}  // namespace ese
