#include "platform/ese/connection.h"

namespace ese {

void Connection::Begin() {
  if (in_transaction_) return;
  std::unique_lock lock(file_->write_lock());
  sqlite::Rows(Prepare("BEGIN IMMEDIATE")).Next();
  lock.release();
  in_transaction_ = true;
}

void Connection::Commit() {
  if (!in_transaction_) return;
  sqlite::Rows(Prepare("COMMIT")).Next();
  in_transaction_ = false;
  file_->write_lock().unlock();
}

void Connection::Rollback() {
  if (!in_transaction_) return;
  // SQLite has rolled back by itself after some failures; then this one fails and changes nothing.
  sqlite3_exec(database_.get(), "ROLLBACK", nullptr, nullptr, nullptr);
  in_transaction_ = false;
  file_->write_lock().unlock();
}

const sqlite::Statement& Connection::Prepare(const std::string& sql) {
  const auto known = statements_.find(sql);
  if (known != statements_.end()) return known->second;
  return statements_.emplace(sql, sqlite::Statement(database_.get(), sql)).first->second;
}

}  // namespace ese
