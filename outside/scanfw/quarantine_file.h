// What the quarantine's store and its move share: where the file lies, who may change it, and how it is opened.
#pragma once

#include "platform/system/named_mutex.h"
#include "platform/system/sqlite.h"

namespace scanfw::store {

constexpr char kLogsFolder[] = "Logs";

// Before the tables are made: then whoever deletes mails can give their room back to the disk.
constexpr char kReturnRoom[] = "PRAGMA auto_vacuum = INCREMENTAL";

// Each commit adds one mail at most, and none is ever changed: the move relies on both.
constexpr char kTables[] =
    "CREATE TABLE IF NOT EXISTS mails ("
    "  id INTEGER PRIMARY KEY AUTOINCREMENT,"  // a release that is repeated must not meet a newer mail
    "  emailid TEXT COLLATE NOCASE,"           // several mails may have one
    "  processtime DATETIME,"
    "  pluginid LONG,"
    "  moduleid TEXT COLLATE NOCASE,"
    "  blockreport TEXT COLLATE NOCASE,"
    "  messageid TEXT COLLATE NOCASE,"
    "  sender TEXT COLLATE NOCASE,"
    "  recipients TEXT COLLATE NOCASE,"  // separated by ", "
    "  subject TEXT COLLATE NOCASE,"
    "  content LONGBINARY)";

bool MayExist(const std::string& path);  // also where that cannot be told

// While it is held the store stays where it is. Whoever uses the store holds it from reading its folder to the end.
class Lock {
 public:
  explicit Lock(DWORD milliseconds = 5000);
  ~Lock() { mutex_.Unlock(); }

 private:
  sys::NamedMutex mutex_{u"QuarantineStore"};
};

// A file that exists.
class Database {
 public:
  explicit Database(const std::string& path);
  ~Database() { sqlite3_close(handle_); }
  Database(const Database&) = delete;
  Database& operator=(const Database&) = delete;

  operator sqlite3*() const { return handle_; }
  bool HasTable(std::string_view name) const;  // that of the mails comes with the first one

 private:
  sqlite3* handle_ = nullptr;
};

}  // namespace scanfw::store
