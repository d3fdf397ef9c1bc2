// Making database files, and the maintenance of those that others have open.
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>

#include "platform/ado/file/file_provider.h"
#include "platform/ado/object.h"
#include "platform/com/error.h"
#include "platform/system/file.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

namespace ado {
namespace {

// Pages copied by one backup step. The cancel flag is read between steps, so this number also
// decides how soon a cancelled copy stops.
constexpr int kPagesAtATime = 1000;

// An empty file that whoever could open the original can open.
void MakeFile(const std::string& path, const std::string& original) {
  struct stat status = {};
  stat(original.c_str(), &status);
  sys::File file;
  // st_mode holds the file type as well as the rights. The mask keeps only the rights, so 0100640
  // becomes 0640.
  if (!file.Open(path, {.disposition = sys::Disposition::kCreateAlways, .write = true, .mode = status.st_mode & 0777}))
    throw _com_error(HRESULT_FROM_WIN32(sys::LastError()));
}

class CJetEngine final : public Object<IJetEngine> {
 public:
  explicit CJetEngine(std::atomic<bool>* cancelled) : cancelled_(cancelled) {}

  // The source is opened first, so a missing one throws before any copy is made. MakeFile then
  // comes before sqlite3_open, which would otherwise create the file with rights of its own
  // choosing.
  void CopyDatabase(const std::string& path, const std::string& copy) override {
    Use(path, [&](sqlite3* from) {
      MakeFile(copy, path);
      sqlite3* handle = nullptr;
      sqlite3_open(std::filesystem::absolute(copy).c_str(), &handle);
      // SQLite usually hands out a handle even when opening fails, so it is closed on every way
      // out, also when Copy throws.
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
  bool IsCancelled() const { return cancelled_ && *cancelled_; }

  // Opens the file for the time of one call of the body. SQLite's errors leave here as _com_error,
  // the one type that callers have to catch; a _com_error from the body passes through unchanged.
  template <class Body>
  void Use(const std::string& path, Body body) {
    if (IsCancelled()) throw _com_error(E_ABORT);
    const FileProvider file(path, {.is_cancelled = [this] { return IsCancelled(); }});
    try {
      body(file.database());
    } catch (const sqlite::Error& error) {
      throw _com_error(E_FAIL, text::FromUtf8(error.what()));
    }
  }

  // BEGIN alone takes no lock; the SELECT after it does. Nothing in this method ends that
  // transaction, so the source connection must not outlive the work.
  void Copy(sqlite3* from, sqlite3* to) {
    // While it is being read nobody changes it, or the copy would begin again each time.
    sqlite::Execute(from, "BEGIN; SELECT count(*) FROM sqlite_schema");
    sqlite3_backup* const backup = sqlite3_backup_init(to, "main", from, "main");
    if (!backup) throw sqlite::Error(to);
    // The loop ends with SQLITE_DONE when all is copied, with SQLITE_OK only when cancelled, and
    // with any other code on failure.
    int result = SQLITE_OK;
    while (result == SQLITE_OK && !IsCancelled()) result = sqlite3_backup_step(backup, kPagesAtATime);
    // This frees the backup and leaves a failed step's error in the destination's handle, so it
    // has to run before that error is read below.
    sqlite3_backup_finish(backup);
    if (result == SQLITE_DONE) return;
    if (result == SQLITE_OK) throw _com_error(E_ABORT);
    const sqlite::Error error(to);
    // An error without a system cause is thrown as it is and converted by Use.
    if (!error.system_error) throw error;
    throw _com_error(HRESULT_FROM_WIN32(sys::ErrorOfErrno(error.system_error)), text::FromUtf8(error.what()));
  }

  std::atomic<bool>* const cancelled_;
};

}  // namespace

// SQLite takes an empty file for a database, which we do not: it could be what a crash has left of one.
void CreateDatabase(const std::string& path) {
  const auto check = [&](bool is_done) {
    if (is_done) return;
    const DWORD error = sys::LastError();
    throw _com_error(HRESULT_FROM_WIN32(error),
                     u"Could not create the database '" + text::FromUtf8(path) + u"': " + sys::ErrorText(error));
  };
  sqlite3* handle = nullptr;
  sqlite3_open(":memory:", &handle);
  const std::unique_ptr<sqlite3, decltype(&sqlite3_close)> empty(handle, sqlite3_close);
  // An untouched database in memory has no pages yet. Writing a header field gives it the first
  // one, so that there is something to serialize.
  sqlite::Execute(handle, "PRAGMA user_version=0");
  sqlite3_int64 size = 0;
  const std::unique_ptr<BYTE, decltype(&sqlite3_free)> bytes(sqlite3_serialize(handle, "main", &size, 0), sqlite3_free);
  if (!bytes) throw std::bad_alloc();

  // Lying in the same folder, the file can be renamed into place in one step. The thread's number
  // keeps simultaneous makers apart.
  const std::string beside = text::Format("%s.%lu.new", path, gettid());
  sys::File file;
  check(file.Open(beside, {.disposition = sys::Disposition::kCreateAlways,
                           .write = true,
                           .delete_on_close = true,
                           .mode = sys::kGroupFile}));
  // The contents are flushed before the file gets its final name, so no half-written database
  // appears under it. The chain stops at the first failure, whose error check then reports.
  check(file.Write(bytes.get(), size) && file.Flush() && sys::MoveFile(beside, path, false));
}

com::Ptr<IJetEngine> NewJetEngine(std::atomic<bool>* cancelled) {
  return com::Make<CJetEngine>(cancelled);
}

}  // namespace ado
