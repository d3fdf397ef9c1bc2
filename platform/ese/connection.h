// A session's own way into a database file: its transaction, and the statements that it runs again and again.
#pragma once

#include <memory>
#include <string>
#include <unordered_map>

#include "platform/ese/database_file.h"
#include "platform/system/sqlite.h"

namespace ese {

class Connection {
 public:
  explicit Connection(std::shared_ptr<DatabaseFile> file) : file_(std::move(file)), database_(file_->Connect()) {}
  ~Connection() { Rollback(); }
  Connection(const Connection&) = delete;
  Connection& operator=(const Connection&) = delete;

  DatabaseFile& file() const { return *file_; }

  // It begins by taking the right to write: one that read first could no longer write when another session has written
  // in between.
  void Begin();
  void Commit();
  void Rollback();

  const sqlite::Statement& Prepare(const std::string& sql);

  // Runs a statement that changes something, as a transaction of its own where none has begun. Returns the number of
  // rows that it changed.
  template <class... Values>
  int Write(const std::string& sql, const Values&... values) {
    const auto run = [&] {
      sqlite::Rows(Prepare(sql), values...).Next();
      return sqlite3_changes(database_.get());
    };
    if (in_transaction_) return run();
    const std::lock_guard lock(file_->write_lock());
    return run();
  }

 private:
  const std::shared_ptr<DatabaseFile> file_;
  const Database database_;
  std::unordered_map<std::string, sqlite::Statement> statements_;
  bool in_transaction_ = false;
};

}  // namespace ese
