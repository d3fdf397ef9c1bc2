// A database file as all sessions of the process share it while any of them has it open.
#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>
#include <string>

#include "platform/ese/defragmentation.h"
#include "platform/ese/ese.h"
#include "platform/system/sqlite.h"

namespace ese {

struct Closer {
  void operator()(sqlite3* database) const { sqlite3_close(database); }
};
using Database = std::unique_ptr<sqlite3, Closer>;

// Fails for a missing file and for anything that CreateDatabase did not make, and leaves those as they are.
Database OpenDatabase(const std::string& path);

// Never over an existing file. The new one is complete as soon as it has its name.
void CreateDatabase(const std::string& path);

// Lets one session write at a time. Whoever waits is woken; SQLite would look again after ever longer pauses.
class WriteLock {
 public:
  void lock();  // fails after some seconds: the session that has it may have forgotten its transaction
  void unlock();

 private:
  std::mutex state_lock_;
  std::condition_variable unlocked_;
  bool is_locked_ = false;
};

class DatabaseFile {
 public:
  explicit DatabaseFile(std::string path) : path_(std::move(path)) {}

  const std::string& path() const { return path_; }
  WriteLock& write_lock() { return write_lock_; }

  JET_ERR StartDefragmentation(DWORD seconds);
  JET_ERR StopDefragmentation();

 private:
  const std::string path_;
  WriteLock write_lock_;
  std::mutex defragmentation_lock_;
  std::unique_ptr<Defragmentation> defragmentation_;
};

}  // namespace ese
