// The registry over one SQLite file. Each operation is a transaction of its own on the process's one connection, so it
// finds what any process wrote before it. While the file is locked or damaged, a read brings what it brought before. A
// key is looked up by its full path, not level by level.
#include "platform/system/registry.h"

#include <fcntl.h>
#include <pthread.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <map>
#include <memory>
#include <mutex>
#include <unordered_map>
#include <vector>

#include "platform/system/error.h"
#include "platform/system/file_place.h"
#include "platform/system/installation.h"
#include "platform/system/layout.h"
#include "platform/system/machine.h"
#include "platform/system/path.h"
#include "platform/system/settings_check.h"
#include "platform/system/sqlite.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

namespace sys {
namespace {

// Ids grow, so they are the order of creation.
constexpr char kSchema[] = R"(
CREATE TABLE keys (
  id INTEGER PRIMARY KEY,
  parent INTEGER NOT NULL,
  name TEXT NOT NULL,
  path TEXT NOT NULL UNIQUE  -- from the root down, with its case folded
);
CREATE INDEX keys_by_parent ON keys (parent);
CREATE TABLE entries (
  id INTEGER PRIMARY KEY,
  key INTEGER NOT NULL,
  name TEXT NOT NULL,
  folded TEXT NOT NULL,
  type INTEGER NOT NULL,
  data BLOB NOT NULL,
  UNIQUE (key, folded)
);
CREATE INDEX entries_by_key ON entries (key);
)";

// How long SQLite keeps trying for a lock of another process before it reports SQLITE_BUSY.
constexpr int kBusyMilliseconds = 5000;

// The form in which keys and values are looked up. The tables keep the name as its creator wrote
// it beside this one, so "Software" and "SOFTWARE" are one key.
std::string Folded(std::u16string_view name) {
  return text::ToUtf8(text::FoldCase(name));
}

// One SQLite connection with its prepared statements. It has no lock of its own, so the process's
// shared one is used only under Shared::lock.
class Connection {
 public:
  // The file must exist. An account that may only read it gets a connection that refuses to write.
  explicit Connection(const std::string& file) : place_(file) {
    // Without SQLITE_OPEN_CREATE a missing file is an error instead of a new database. NOMUTEX
    // leaves it to the callers to keep threads apart.
    const int result = sqlite3_open_v2(file.c_str(), &database_, SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOMUTEX, nullptr);
    if (result != SQLITE_OK) {
      // SQLite usually hands out a handle even when opening fails, and the message and code are
      // read from it, so the error is made before the handle is closed.
      const sqlite::Error error(database_);
      sqlite3_close(database_);
      throw error;
    }
    sqlite3_busy_timeout(database_, kBusyMilliseconds);
  }
  ~Connection() {
    // sqlite3_close refuses while prepared statements exist, and the map itself would be destroyed
    // only after this body.
    statements_.clear();
    sqlite3_close(database_);
  }
  Connection(const Connection&) = delete;
  Connection& operator=(const Connection&) = delete;

  bool HasTables() const {
    const sqlite::Statement statement(database_, "SELECT 1 FROM sqlite_schema WHERE name = 'keys'");
    return sqlite::Rows(statement).Next();
  }
  void MakeTables() {
    sqlite::Transaction transaction(database_);
    // Asked again inside the transaction, since another process may have made the tables after
    // Connect looked; creating them twice would fail.
    if (!HasTables()) sqlite::Execute(database_, kSchema);
    transaction.Commit();
  }

  sqlite3* database() const { return database_; }
  // Within an open transaction the answer is false, so that a larger change is not cut off from
  // its connection halfway.
  bool IsReplaced() { return sqlite3_get_autocommit(database_) && place_.HasAnotherFile(); }

  // Each text is prepared once.
  const sqlite::Statement& Prepared(const char* sql) {
    // If preparing throws, an empty statement stays in the map and the next call tries again.
    // References into a std::map stay valid when other statements are added.
    sqlite::Statement& statement = statements_[sql];
    if (!statement.handle()) statement = sqlite::Statement(database_, sql);
    return statement;
  }

  // 0 for a missing key.
  LONGLONG FindKey(std::string_view folded_path) {
    // SQLite numbers the rows of these tables from 1, which leaves 0 free to mean that there is
    // none.
    sqlite::Rows found(Prepared("SELECT id FROM keys WHERE path = ?"), folded_path);
    return found.Next() ? found.Number(0) : 0;
  }

  // Makes the missing keys above first. With only HKEY_LOCAL_MACHINE there, HKEY_LOCAL_MACHINE\A\B
  // recurses to A, finds the root, inserts A and then B. The path must be in the form that
  // FullPath gives, as a doubled separator would make a key without a name. An existing key keeps
  // the spelling it was made with.
  LONGLONG MakeKey(std::u16string_view path) {
    const std::string folded = Folded(path);
    if (const LONGLONG id = FindKey(folded)) return id;
    const size_t separator = path.rfind(u'\\');
    const bool is_root = separator == path.npos;
    const LONGLONG parent = is_root ? 0 : MakeKey(path.substr(0, separator));
    const std::string name = text::ToUtf8(is_root ? path : path.substr(separator + 1));
    sqlite::Rows(Prepared("INSERT INTO keys (parent, name, path) VALUES (?, ?, ?)"), parent, name, folded).Next();
    // The number belongs to this connection's latest insert, so other processes can't disturb it,
    // and the parents were inserted before this row.
    return sqlite3_last_insert_rowid(database_);
  }

 private:
  FilePlace place_;
  sqlite3* database_ = nullptr;
  // Meant for string literals, whose address lasts. A text built in a buffer that is used again
  // would find the statement of an earlier text.
  std::map<const void*, sqlite::Statement> statements_;  // by the address of their text
};

// What a read has brought: an error number, and what it found.
struct Reading {
  // A read that finds no row, or no registry at all, leaves this as its result.
  DWORD result = ERROR_FILE_NOT_FOUND;
  DWORD type = REG_NONE;
  std::string bytes = {};
};

// The process's connection, and the installation it belongs to.
struct Shared {
  // Guards all the fields below. It is not recursive, so an operation given to Read or Run must
  // not call either of them or NoteWritten.
  std::mutex lock;
  std::string folder;
  std::unique_ptr<Connection> connection;
  // By a text that names the read. Results such as "not found" are kept too, so a missing value
  // stays missing while the file is locked.
  std::unordered_map<std::string, Reading> known;  // the last of each read
  bool is_locked = false;                          // by another process, for longer than a read waits
  std::vector<Connection*> inherited;  // of the parent process; closing one would disturb the parent's locks
};

Shared& TheShared() {
  // The lock is held across a fork, so the child gets the fields in a consistent state and not in
  // the middle of another thread's work.
  static Shared* const shared = [] {
    static Shared* const made = new Shared;  // other objects may read a setting while the process ends
    pthread_atfork([] { made->lock.lock(); }, [] { made->lock.unlock(); },
                   [] {
                     // An SQLite connection must not be used across a fork. The child sets it
                     // aside unclosed and connects anew at its next operation, but keeps the known
                     // readings.
                     if (made->connection) made->inherited.push_back(made->connection.release());
                     made->lock.unlock();
                   });
    return made;
  }();
  return *shared;
}

enum class Access { kRead, kWrite };

// Null when there is no registry yet; writing makes one.
std::unique_ptr<Connection> Connect(const std::string& file, Access access) {
  if (access == Access::kWrite) {
    // Made here because Connection does not create files, and so that the mode is chosen here.
    // O_EXCL leaves an existing file alone; that or another failure is ignored, as opening the
    // database then tells whether it matters.
    const int descriptor = open(file.c_str(), O_CREAT | O_EXCL | O_WRONLY | O_CLOEXEC, ModeOfNewFile(0600));
    if (descriptor >= 0) close(descriptor);
  } else if (::access(file.c_str(), F_OK) != 0 && errno == ENOENT) {
    // Only a file that does not exist counts as no registry. Other failures, such as a folder that
    // may not be searched, go on to Connection, whose error lets Read fall back on what it knows.
    return nullptr;
  }
  auto connection = std::make_unique<Connection>(file);
  if (connection->HasTables()) return connection;
  // The file may be there without tables when a writer has just created it, so for a reader it is
  // still no registry.
  if (access == Access::kRead) return nullptr;
  connection->MakeTables();
  return connection;
}

DWORD ErrorNumber(const sqlite::Error& error) {
  switch (error.code) {
    case SQLITE_FULL:
      return ERROR_DISK_FULL;
    case SQLITE_READONLY:
    case SQLITE_PERM:
      return ERROR_ACCESS_DENIED;
    case SQLITE_BUSY:
      return ERROR_TIMEOUT;
    case SQLITE_NOMEM:
      return ERROR_OUTOFMEMORY;
    case SQLITE_CANTOPEN:
    case SQLITE_IOERR:
      // The system's own error says more than SQLite's code, for instance whether a file could not
      // be opened for lack of rights.
      if (error.system_error) return ErrorOfErrno(error.system_error);
      return ERROR_WRITE_FAULT;
  }
  return ERROR_READ_FAULT;  // the file is damaged
}

// To the installation's registry; null when there is none yet.
Connection* ConnectionIn(Shared& shared, Access access) {
  // The caller must hold the shared lock as long as it uses the result. With Access::kWrite the
  // result is never null, since Connect then makes the tables or throws.
  std::string folder = InstallationFolder();
  if (folder != shared.folder) {
    shared.connection.reset();
    // Readings belong to one installation; kept, they would pass for settings of the new one.
    shared.known.clear();
    shared.folder = std::move(folder);
  }
  // Only the connection goes when the file was replaced. The known readings stay as a fallback
  // until the new file has been read.
  if (shared.connection && shared.connection->IsReplaced()) shared.connection.reset();
  if (!shared.connection) shared.connection = Connect(JoinPath(shared.folder, kRegistryFile), access);
  return shared.connection.get();
}

// While the registry is locked or damaged, the settings are what they were: a default would pass for the
// administrator's choice. What has been read before then waits for the lock only once. `what` names the read.
template <class Operation>
Reading Read(const std::string& what, Operation operation) {
  Shared& shared = TheShared();
  const std::lock_guard hold(shared.lock);
  Reading reading;
  try {
    Connection* const registry = ConnectionIn(shared, Access::kRead);
    // No registry is not a failure, so the answer is "not found" and not an earlier reading.
    if (!registry) return reading;
    // The first read that meets the lock waits up to 5 seconds and sets is_locked. After that a
    // known read tries once without waiting and falls back at once, while one never made before
    // still gets the full wait. The first success ends this.
    const bool may_wait = !shared.is_locked || !shared.known.contains(what);
    sqlite3_busy_timeout(registry->database(), may_wait ? kBusyMilliseconds : 0);
    operation(*registry, &reading);
    shared.is_locked = false;
    return shared.known[what] = reading;
  } catch (const sqlite::Error& error) {
    // Damage clears the flag, because a damaged file fails without any wait that would need to be
    // spared.
    shared.is_locked = error.code == SQLITE_BUSY;
    const auto known = shared.known.find(what);
    // An earlier reading comes back with its own result, so the caller can't tell it from a fresh
    // one. The error shows only for what has not been read before.
    return known == shared.known.end() ? Reading{ErrorNumber(error)} : known->second;
  } catch (const std::bad_alloc&) {
    return {ERROR_OUTOFMEMORY};
  }
}

// Runs one operation that may write; its result, or the number of what failed.
template <class Operation>
DWORD Run(Operation operation) {
  Shared& shared = TheShared();
  const std::lock_guard hold(shared.lock);
  try {
    Connection* const registry = ConnectionIn(shared, Access::kWrite);
    // Set each time, since a read may have left the shared connection with a time-out of 0.
    sqlite3_busy_timeout(registry->database(), kBusyMilliseconds);
    return operation(*registry);
  } catch (const sqlite::Error& error) {
    return ErrorNumber(error);
  } catch (const std::bad_alloc&) {
    return ERROR_OUTOFMEMORY;
  }
}

// An operation that fails leaves everything as it was.
template <class Operation>
DWORD Change(Operation operation) {
  return Run([&](Connection& registry) {
    // Autocommit is off while ChangeRegistryAtOnce has its transaction open. SQLite allows no
    // second BEGIN inside it, and the outer COMMIT or ROLLBACK decides about this part too.
    if (!sqlite3_get_autocommit(registry.database())) return operation(registry);  // part of a larger change
    sqlite::Transaction transaction(registry.database());
    const DWORD result = operation(registry);
    // An operation can fail by its result as well as by an exception; neither reaches the commit.
    if (result == ERROR_SUCCESS) transaction.Commit();
    return result;
  });
}

std::u16string RootPath(RegRoot root) {
  switch (root) {
    case RegRoot::kClassesRoot:
      return u"HKEY_CLASSES_ROOT";
    case RegRoot::kCurrentConfig:
      return u"HKEY_CURRENT_CONFIG";
    case RegRoot::kCurrentUser:
      // The user's root is an ordinary key below HKEY_USERS: for the effective user id 1000 it is
      // HKEY_USERS\1000, reached through either root.
      return u"HKEY_USERS\\" + text::FromUtf8(std::to_string(geteuid()));
    case RegRoot::kUsers:
      return u"HKEY_USERS";
    case RegRoot::kPerformanceData:
      return u"HKEY_PERFORMANCE_DATA";
    case RegRoot::kDynData:
      return u"HKEY_DYN_DATA";
    case RegRoot::kLocalMachine:
      break;
  }
  // Also the answer for a number that is none of the enumeration's values.
  return u"HKEY_LOCAL_MACHINE";
}

// From the root down, with one separator between two names and none at the end.
std::u16string FullPath(RegRoot root, std::u16string_view path) {
  // Empty names are skipped, so "\A\\B\" below the local machine gives HKEY_LOCAL_MACHINE\A\B.
  // Lookup compares whole paths, so one key must not have two spellings beyond case.
  std::u16string full = RootPath(root);
  while (!path.empty()) {
    const std::u16string_view name = path.substr(0, path.find(u'\\'));
    if (!name.empty()) full.append(1, u'\\').append(name);
    // The last name has no separator behind it, so its size + 1 would reach past the end, which
    // remove_prefix does not allow.
    path.remove_prefix(std::min(name.size() + 1, path.size()));
  }
  return full;
}

bool IsThisMachine(std::u16string_view machine) {
  while (machine.starts_with(u'\\')) machine.remove_prefix(1);
  // Accepts the name with or without leading backslashes, as in "\\SERVER", and as either the
  // computer's name or the host's.
  return text::EqualNoCase(machine, ComputerName()) || text::EqualNoCase(machine, text::FromUtf8(HostName()));
}

// Text is stored terminated, however its caller counted.
std::string Terminated(DWORD type, const void* data, DWORD size) {
  std::string bytes(static_cast<const char*>(data), size);
  if (type != REG_SZ && type != REG_EXPAND_SZ && type != REG_MULTI_SZ) return bytes;
  // Fills a half UTF-16 unit first, so that the terminator starts at a whole one.
  if (bytes.size() % 2 != 0) bytes += '\0';
  // A list ends in an empty string, hence two zero units. "ab" as REG_SZ grows from 4 bytes to 6,
  // an empty REG_MULTI_SZ from 0 to 4, and data that is already terminated stays as it is.
  const std::string end(type == REG_MULTI_SZ ? 4 : 2, '\0');
  while (!bytes.ends_with(end)) bytes.append(2, '\0');
  return bytes;
}

// Both parts must be folded already, or a write and a later read of the same value would not meet
// in the known readings.
std::string ReadOf(const std::string& path, const std::string& value) {
  return "value " + path + '\n' + value;
}

// What this process has written counts like what it has read.
void NoteWritten(const std::string& path, const std::string& value, Reading written) {
  // Takes the lock itself, so it is called after Change has returned and not from within its
  // operation.
  Shared& shared = TheShared();
  const std::lock_guard hold(shared.lock);
  shared.known[ReadOf(path, value)] = std::move(written);
}

DWORD ReadValue(const std::u16string& key, std::u16string_view name, DWORD* type, std::string* data) {
  const std::string path = Folded(key), folded = Folded(name);
  Reading reading = Read(ReadOf(path, folded), [&](Connection& registry, Reading* value) {
    sqlite::Rows found(registry.Prepared("SELECT type, data FROM entries "
                                         "WHERE key = (SELECT id FROM keys WHERE path = ?) AND folded = ?"),
                       path, folded);
    // The bytes are copied, as SQLite's own last only until the statement moves on. A missing key
    // and a missing value both leave "not found".
    if (found.Next()) *value = {ERROR_SUCCESS, DWORD(found.Number(0)), std::string(found.Bytes(1))};
  });
  *type = reading.type;
  *data = std::move(reading.bytes);
  return reading.result;
}

}  // namespace

DWORD RegKey::Open(RegRoot root, std::u16string_view path, std::u16string_view machine) {
  // Only the local registry can be opened, under whatever name of this machine.
  if (!machine.empty() && !IsThisMachine(machine)) return ERROR_BAD_NETPATH;
  const std::u16string full = FullPath(root, path);
  // A root counts as existing even when nothing has been written below it and it has no row.
  if (full != RootPath(root)) {
    const std::string folded = Folded(full);
    const DWORD result = Read("key " + folded, [&](Connection& registry, Reading* key) {
                           // Only the existence is noted. The handle keeps the path and not the
                           // id, so each later operation looks the key up again and notices when
                           // it was deleted.
                           if (registry.FindKey(folded)) key->result = ERROR_SUCCESS;
                         }).result;
    if (result != ERROR_SUCCESS) return result;
  }
  // Set only on success, so an Open that fails leaves the object with the key it had before.
  open_ = true;
  root_ = root;
  path_ = path;
  return ERROR_SUCCESS;
}

DWORD RegKey::Create(RegRoot root, std::u16string_view path, std::u16string_view machine) {
  const DWORD result = Open(root, path, machine);
  // An existing key is done without a write, and an error other than "not found" must not lead to
  // an attempt to create.
  if (result != ERROR_FILE_NOT_FOUND) return result;
  const DWORD made = Change([&](Connection& registry) -> DWORD {
    registry.MakeKey(FullPath(root, path));
    return ERROR_SUCCESS;
  });
  // Opens the new key the usual way, which is what fills in this object's fields.
  return made == ERROR_SUCCESS ? Open(root, path, machine) : made;
}

DWORD RegKey::Query(std::u16string_view name, DWORD* type, void* data, DWORD* size) const {
  if (!open_) return ERROR_INVALID_HANDLE;
  // Without a size there is no telling how much room the buffer has.
  if (data && !size) return ERROR_INVALID_PARAMETER;
  DWORD found_type = REG_NONE;
  std::string found;
  const DWORD result = ReadValue(FullPath(root_, path_), name, &found_type, &found);
  if (result != ERROR_SUCCESS) return result;

  if (type) *type = found_type;
  if (!size) return ERROR_SUCCESS;
  // The caller learns the needed size in any case: with room for 4 bytes and a value of 10, *size
  // becomes 10, the result is ERROR_MORE_DATA and nothing is copied. Type and size are set by then
  // as well.
  const DWORD room = std::exchange(*size, DWORD(found.size()));
  if (!data) return ERROR_SUCCESS;
  if (room < found.size()) return ERROR_MORE_DATA;
  std::copy(found.begin(), found.end(), static_cast<char*>(data));
  return ERROR_SUCCESS;
}

DWORD RegKey::Set(std::u16string_view name, DWORD type, const void* data, DWORD size) const {
  if (!open_) return ERROR_INVALID_HANDLE;
  if (!data && size) return ERROR_INVALID_PARAMETER;
  const std::u16string path = FullPath(root_, path_);
  // May be longer than what the caller gave, so a later Query can report a larger size.
  const std::string bytes = Terminated(type, data, size);
  const DWORD result = Change([&](Connection& registry) -> DWORD {
    // A root exists without an entry, any other key may have been deleted since it was opened.
    const LONGLONG key = path == RootPath(root_) ? registry.MakeKey(path) : registry.FindKey(Folded(path));
    if (!key) return ERROR_FILE_NOT_FOUND;
    // An unchanged value costs no write to the disk.
    sqlite::Rows(registry.Prepared("INSERT INTO entries (key, name, folded, type, data) VALUES (?, ?, ?, ?, ?) "
                                   "ON CONFLICT DO UPDATE SET type = excluded.type, data = excluded.data "
                                   "WHERE type != excluded.type OR data != excluded.data"),
                 key, text::ToUtf8(name), Folded(name), type, sqlite::Blob{bytes.data(), bytes.size()})
        .Next();
    return ERROR_SUCCESS;
  });
  // Notes the terminated bytes, exactly what a read from the file would bring.
  if (result == ERROR_SUCCESS) NoteWritten(Folded(path), Folded(name), {ERROR_SUCCESS, type, bytes});
  return result;
}

DWORD RegKey::DeleteValue(std::u16string_view name) const {
  if (!open_) return ERROR_INVALID_HANDLE;
  const std::string path = Folded(FullPath(root_, path_)), folded = Folded(name);
  const DWORD result = Change([&](Connection& registry) -> DWORD {
    sqlite::Rows(registry.Prepared("DELETE FROM entries "
                                   "WHERE key = (SELECT id FROM keys WHERE path = ?) AND folded = ?"),
                 path, folded)
        .Next();
    // Counts the rows of the DELETE just run; 0 means that the key or the value was not there.
    return sqlite3_changes(registry.database()) ? ERROR_SUCCESS : ERROR_FILE_NOT_FOUND;
  });
  // An empty Reading means "not found", so a read while the file is locked does not bring the
  // deleted value back.
  if (result == ERROR_SUCCESS) NoteWritten(path, folded, {});
  return result;
}

std::optional<std::u16string> RegKey::Text(std::u16string_view name) const {
  DWORD type = REG_NONE;
  std::string data;
  // Every failure looks like a missing value here; a caller that needs the reason has to use
  // Query.
  if (!open_ || ReadValue(FullPath(root_, path_), name, &type, &data) != ERROR_SUCCESS) return std::nullopt;
  if (type != REG_SZ && type != REG_EXPAND_SZ) return std::nullopt;
  // Rounds down, so an odd last byte is dropped. The copy avoids reading char16_t from bytes that
  // may not be aligned for it.
  std::u16string text(data.size() / 2, u'\0');
  std::memcpy(text.data(), data.data(), text.size() * 2);
  // Cuts at the first zero, terminator or not: "ab" stored in 6 bytes gives 3 units and then 2.
  // Without a zero, find gives npos and the whole size stays.
  text.resize(std::min(text.find(u'\0'), text.size()));
  return text;
}

std::optional<DWORD> RegKey::Number(std::u16string_view name) const {
  DWORD type = REG_NONE;
  std::string data;
  if (!open_ || ReadValue(FullPath(root_, path_), name, &type, &data) != ERROR_SUCCESS) return std::nullopt;
  DWORD number = 0;
  // Data of any size but 4 is refused, not padded or cut.
  if ((type != REG_DWORD && type != REG_DWORD_BIG_ENDIAN) || data.size() != sizeof number) return std::nullopt;
  std::memcpy(&number, data.data(), sizeof number);
  // The bytes 00 00 01 02 load as 0x02010000 on a little-endian machine and swap to 0x00000102,
  // which is 258.
  return type == REG_DWORD ? number : __builtin_bswap32(number);
}

DWORD RegKey::SetText(std::u16string_view name, std::u16string_view text) const {
  // Counts bytes without a terminator, which Set adds.
  return Set(name, REG_SZ, text.data(), DWORD(text.size() * sizeof(char16_t)));
}

DWORD RegKey::SetNumber(std::u16string_view name, DWORD number) const {
  return Set(name, REG_DWORD, &number, sizeof number);
}

// Subkeys are numbered from 0 in the order of their creation. Each call is a read of its own, so
// deleting a subkey between two calls moves the later ones down by one. A key that no longer
// exists looks like one without subkeys, since the inner SELECT then gives NULL, which equals
// nothing.
DWORD RegKey::EnumKey(DWORD index, std::u16string* name) const {
  if (!open_) return ERROR_INVALID_HANDLE;
  const std::string path = Folded(FullPath(root_, path_));
  const Reading reading = Read(text::Format("key %lu of %s", index, path), [&](Connection& registry, Reading* subkey) {
    // INDEXED BY makes SQLite refuse the statement rather than search the whole table if the index
    // can't serve.
    sqlite::Rows found(registry.Prepared("SELECT name FROM keys INDEXED BY keys_by_parent "
                                         "WHERE parent = (SELECT id FROM keys WHERE path = ?) "
                                         "ORDER BY id LIMIT 1 OFFSET ?"),
                       path, index);
    *subkey =
        found.Next() ? Reading{ERROR_SUCCESS, REG_NONE, std::string(found.Text(0))} : Reading{ERROR_NO_MORE_ITEMS};
  });
  if (reading.result == ERROR_SUCCESS) *name = text::FromUtf8(reading.bytes);
  return reading.result;
}

DWORD RegKey::EnumValue(DWORD index, std::u16string* name, DWORD* type) const {
  if (!open_) return ERROR_INVALID_HANDLE;
  const std::string path = Folded(FullPath(root_, path_));
  const Reading reading = Read(text::Format("value %lu of %s", index, path), [&](Connection& registry, Reading* value) {
    // The name travels in the Reading's bytes. The value's data is not fetched; that takes a Query
    // with the name.
    sqlite::Rows found(registry.Prepared("SELECT name, type FROM entries INDEXED BY entries_by_key "
                                         "WHERE key = (SELECT id FROM keys WHERE path = ?) "
                                         "ORDER BY id LIMIT 1 OFFSET ?"),
                       path, index);
    *value = found.Next() ? Reading{ERROR_SUCCESS, DWORD(found.Number(1)), std::string(found.Text(0))}
                          : Reading{ERROR_NO_MORE_ITEMS};
  });
  if (reading.result != ERROR_SUCCESS) return reading.result;
  *name = text::FromUtf8(reading.bytes);
  if (type) *type = reading.type;
  return ERROR_SUCCESS;
}

DWORD DeleteRegKey(RegRoot root, std::u16string_view path) {
  const std::u16string full = FullPath(root, path);
  // The roots themselves can't be deleted, whatever they hold.
  if (full == RootPath(root)) return ERROR_ACCESS_DENIED;
  return Change([&](Connection& registry) -> DWORD {
    const LONGLONG key = registry.FindKey(Folded(full));
    if (!key) return ERROR_FILE_NOT_FOUND;
    // A key with subkeys is refused, so no row is left with a parent that is gone.
    if (sqlite::Rows(registry.Prepared("SELECT 1 FROM keys WHERE parent = ?"), key).Next()) return ERROR_ACCESS_DENIED;
    // The tables have no foreign keys, so nothing else removes the values. SQLite may give a
    // deleted highest id to the next new key, which would then inherit them.
    sqlite::Rows(registry.Prepared("DELETE FROM entries WHERE key = ?"), key).Next();
    sqlite::Rows(registry.Prepared("DELETE FROM keys WHERE id = ?"), key).Next();
    return ERROR_SUCCESS;
  });
}

// Works from the deepest keys up, as DeleteRegKey refuses a key with subkeys. Each deletion is a
// change of its own unless the caller wraps them in ChangeRegistryAtOnce, so an error midway
// leaves the rest standing. For an empty path the subkeys go, and then the root is refused.
DWORD DeleteRegTree(RegRoot root, const std::u16string& path) {
  RegKey key;
  std::u16string subkey;
  DWORD error = key.Open(root, path);
  // The index stays 0 because the next subkey moves up when the first is gone. An error must end
  // the loop, or the same subkey would come back forever.
  while (error == ERROR_SUCCESS && key.EnumKey(0, &subkey) == ERROR_SUCCESS) {
    error = DeleteRegTree(root, path + u'\\' + subkey);
  }
  return error == ERROR_SUCCESS ? DeleteRegKey(root, path) : error;
}

DWORD ChangeRegistryAtOnce(const std::function<void()>& changes) {
  const auto execute = [](const char* sql) {
    // Uses Run and not Change, which would put a transaction of its own around the BEGIN.
    return Run([&](Connection& registry) -> DWORD {
      sqlite::Execute(registry.database(), sql);
      return ERROR_SUCCESS;
    });
  };
  // IMMEDIATE takes the write lock now, so a busy registry shows before any change has run. A
  // nested call fails here, as SQLite has no transaction within a transaction, and its changes are
  // not run.
  DWORD result = execute("BEGIN IMMEDIATE");
  if (result != ERROR_SUCCESS) return result;
  try {
    // Runs without the shared lock, which each registry call inside takes for itself. Their
    // results are not seen here: only an exception undoes the changes, so a callback that wants
    // that after an error must throw.
    changes();
  } catch (...) {
    execute("ROLLBACK");
    throw;
  }
  result = execute("COMMIT");
  // A COMMIT that fails because the file is busy leaves the transaction open. Without the
  // rollback, autocommit would stay off and later changes would join it without being committed.
  if (result != ERROR_SUCCESS) execute("ROLLBACK");
  return result;
}

// Checks over a connection of its own, so a long check or wait does not hold up the process's
// other reads, and the result comes from the file and not from known readings.
DWORD CheckRegistry(DWORD milliseconds) {
  const std::string file = JoinPath(InstallationFolder(), kRegistryFile);
  if (::access(file.c_str(), F_OK) != 0) return ErrorOfErrno(errno, file);
  try {
    const Connection registry(file);
    // Replaces the usual 5 seconds that the constructor has set.
    sqlite3_busy_timeout(registry.database(), int(milliseconds));
    // A file without tables counts as no registry, as it does for readers.
    if (!registry.HasTables()) return ERROR_FILE_NOT_FOUND;
    return sqlite::IsWhole(registry.database()) ? ERROR_SUCCESS : ERROR_READ_FAULT;
  } catch (const sqlite::Error& error) {
    return ErrorNumber(error);
  }
}

}  // namespace sys
