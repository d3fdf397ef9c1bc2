// The maintenance of database files that others have open.
#include <sys/stat.h>

#include <filesystem>

#include "platform/ado/connection.h"
#include "platform/system/file.h"

namespace ado {
namespace {

constexpr int kPagesAtATime = 1000;
constexpr int kInstructionsAtATime = 1000;

int IsCancelled(void* cancelled) {
  return cancelled && *static_cast<const std::atomic<bool>*>(cancelled);
}

// As long as every connection waits for a lock, unless the work is cancelled.
int WaitForLock(void* cancelled, int times) {
  constexpr int kPauseMilliseconds = 10;
  if (IsCancelled(cancelled) || times * kPauseMilliseconds >= kBusyMilliseconds) return 0;
  sqlite3_sleep(kPauseMilliseconds);
  return 1;
}

// An empty file that whoever could open the original can open.
void MakeFile(const std::string& path, const std::string& original) {
  struct stat status = {};
  stat(original.c_str(), &status);
  sys::File file;
  if (!file.Open(path, {.disposition = sys::Disposition::kCreateAlways, .write = true, .mode = status.st_mode & 0777}))
    throw _com_error(HRESULT_FROM_WIN32(sys::LastError()));
}

class CJetEngine final : public Object<IJetEngine> {
 public:
  explicit CJetEngine(std::atomic<bool>* cancelled) : cancelled_(cancelled) {}

  void CopyDatabase(const std::string& path, const std::string& copy) override {
    Use(path, [&](sqlite3* from) {
      MakeFile(copy, path);
      sqlite3* handle = nullptr;
      sqlite3_open(std::filesystem::absolute(copy).c_str(), &handle);
      const std::unique_ptr<sqlite3, decltype(&sqlite3_close)> to(handle, sqlite3_close);
      Copy(from, handle);
    });
  }

  void CompactDatabase(std::u16string_view source, std::u16string_view destination) override {
    const std::u16string path = DataSourceOf(source);
    if (path != DataSourceOf(destination))
      throw _com_error(E_NOTIMPL, u"A database can only be compacted in its place.");
    // With a write-ahead log, the file itself becomes shorter only by the second statement.
    Use(text::ToUtf8(path),
        [](sqlite3* database) { sqlite::Execute(database, "VACUUM; PRAGMA wal_checkpoint(TRUNCATE)"); });
  }

 private:
  template <class Body>
  void Use(const std::string& path, Body body) {
    if (IsCancelled(cancelled_)) throw _com_error(E_ABORT);
    const com::Ptr<CConnection> connection = com::Make<CConnection>();
    connection->OpenPath(path);
    connection->Use([&](sqlite3* database) {
      sqlite3_progress_handler(database, kInstructionsAtATime, IsCancelled, cancelled_);
      sqlite3_busy_handler(database, WaitForLock, cancelled_);
      body(database);
    });
  }

  void Copy(sqlite3* from, sqlite3* to) {
    // While it is being read nobody changes it, or the copy would begin again each time.
    sqlite::Execute(from, "BEGIN; SELECT count(*) FROM sqlite_schema");
    sqlite3_backup* const backup = sqlite3_backup_init(to, "main", from, "main");
    if (!backup) throw sqlite::Error(to);
    int result = SQLITE_OK;
    while (result == SQLITE_OK && !IsCancelled(cancelled_)) result = sqlite3_backup_step(backup, kPagesAtATime);
    sqlite3_backup_finish(backup);
    if (result == SQLITE_DONE) return;
    if (result == SQLITE_OK) throw _com_error(E_ABORT);
    const sqlite::Error error(to);
    if (!error.system_error) throw error;
    throw _com_error(HRESULT_FROM_WIN32(sys::ErrorOfErrno(error.system_error)), text::FromUtf8(error.what()));
  }

  std::atomic<bool>* const cancelled_;
};

}  // namespace

com::Ptr<IJetEngine> NewJetEngine(std::atomic<bool>* cancelled) {
  return com::Make<CJetEngine>(cancelled);
}

}  // namespace ado
