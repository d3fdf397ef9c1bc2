// A database file as all sessions of the process share it while any of them has it open.
#pragma once

#include <semaphore.h>

#include <memory>
#include <mutex>
#include <string>

#include "platform/ese/checkpointer.h"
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

// Lets one session write at a time. Whoever waits is woken; SQLite would look again after ever longer pauses. Any
// thread may unlock it, for a session can be ended by another one.
class WriteLock {
 public:
  WriteLock() { sem_init(&free_, 0, 1); }
  ~WriteLock() { sem_destroy(&free_); }
  WriteLock(const WriteLock&) = delete;
  WriteLock& operator=(const WriteLock&) = delete;

  void lock();  // fails after some seconds: the session that has it may have forgotten its transaction
  void unlock() { sem_post(&free_); }

 private:
  sem_t free_;
};

class DatabaseFile {
 public:
  explicit DatabaseFile(std::string path) : path_(std::move(path)) {}

  const std::string& path() const { return path_; }
  WriteLock& write_lock() { return write_lock_; }

  Database Connect();  // for whoever writes to it

  JET_ERR StartDefragmentation(DWORD seconds);
  JET_ERR StopDefragmentation();

 private:
  const std::string path_;
  WriteLock write_lock_;
  Checkpointer checkpointer_{*this};
  std::mutex defragmentation_lock_;
  std::unique_ptr<Defragmentation> defragmentation_;
};

}  // namespace ese
