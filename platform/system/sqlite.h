// SQLite for source files of ours that keep their own data in it: statements that clean up after themselves, failures
// as exceptions. Not for public headers.
#pragma once

#include <sqlite3.h>

#include <span>
#include <stdexcept>
#include <string>
#include <string_view>
#include <utility>

#include "platform/text/types.h"

namespace sqlite {

class Error : public std::runtime_error {
 public:
  explicit Error(sqlite3* database)
      : std::runtime_error(sqlite3_errmsg(database)),
        code(sqlite3_errcode(database)),
        system_error(ErrnoOf(database)) {}
  const int code;          // SQLITE_FULL and its like
  const int system_error;  // errno of the failed file operation, if one failed

 private:
  // A commit that fails leaves it with the file only.
  static int ErrnoOf(sqlite3* database) {
    int error = sqlite3_system_errno(database);
    if (!error) sqlite3_file_control(database, nullptr, SQLITE_FCNTL_LAST_ERRNO, &error);
    return error;
  }
};

struct Blob {
  const void* data = nullptr;
  size_t size = 0;
};

// A prepared statement, to be kept as long as its connection.
class Statement {
 public:
  Statement() = default;
  Statement(sqlite3* database, std::string_view sql) {
    if (sqlite3_prepare_v3(database, sql.data(), int(sql.size()), SQLITE_PREPARE_PERSISTENT, &handle_, nullptr))
      throw Error(database);
  }
  Statement(Statement&& other) noexcept : handle_(std::exchange(other.handle_, nullptr)) {}
  Statement& operator=(Statement&& other) noexcept {
    std::swap(handle_, other.handle_);
    return *this;
  }
  ~Statement() { sqlite3_finalize(handle_); }

  sqlite3_stmt* handle() const { return handle_; }

 private:
  sqlite3_stmt* handle_ = nullptr;
};

// One execution of a statement. What it read is valid until the next row; its locks end with it.
class Rows {
 public:
  template <class... Values>
  explicit Rows(const Statement& statement, const Values&... values) : statement_(statement.handle()) {
    (Bind(values), ...);
  }
  ~Rows() {
    sqlite3_reset(statement_);
    sqlite3_clear_bindings(statement_);
  }
  Rows(const Rows&) = delete;
  Rows& operator=(const Rows&) = delete;

  bool Next() {
    const int result = sqlite3_step(statement_);
    if (result != SQLITE_ROW && result != SQLITE_DONE) throw Error(sqlite3_db_handle(statement_));
    return result == SQLITE_ROW;
  }
  LONGLONG Number(int column) const { return sqlite3_column_int64(statement_, column); }
  std::string_view Text(int column) const {
    const void* text = sqlite3_column_text(statement_, column);
    return {static_cast<const char*>(text), size_t(sqlite3_column_bytes(statement_, column))};
  }
  std::string_view Bytes(int column) const {
    const void* data = sqlite3_column_blob(statement_, column);
    return {static_cast<const char*>(data), size_t(sqlite3_column_bytes(statement_, column))};
  }

 private:
  void Bind(LONGLONG value) { Check(sqlite3_bind_int64(statement_, ++bound_, value)); }
  void Bind(std::string_view text) {
    Check(sqlite3_bind_text64(statement_, ++bound_, text.data() ? text.data() : "", text.size(), SQLITE_TRANSIENT,
                              SQLITE_UTF8));
  }
  void Bind(Blob blob) {
    Check(sqlite3_bind_blob64(statement_, ++bound_, blob.data ? blob.data : "", blob.size, SQLITE_TRANSIENT));
  }
  void Bind(std::span<const std::string> texts) {  // one parameter for each
    for (const std::string& text : texts) Bind(std::string_view(text));
  }
  void Check(int result) {
    if (result != SQLITE_OK) throw Error(sqlite3_db_handle(statement_));
  }

  sqlite3_stmt* statement_;
  int bound_ = 0;
};

inline void Execute(sqlite3* database, const std::string& sql) {
  if (sqlite3_exec(database, sql.c_str(), nullptr, nullptr, nullptr) != SQLITE_OK) throw Error(database);
}

// Reads the whole file. Damage that keeps SQLite from reading on is an exception.
inline bool IsWhole(sqlite3* database) {
  const Statement check(database, "PRAGMA quick_check(1)");
  Rows fault(check);
  return fault.Next() && fault.Text(0) == "ok";
}

// All changes between its construction and Commit, or none of them.
class Transaction {
 public:
  explicit Transaction(sqlite3* database) : database_(database) { Execute(database, "BEGIN IMMEDIATE"); }
  ~Transaction() {
    if (!sqlite3_get_autocommit(database_)) sqlite3_exec(database_, "ROLLBACK", nullptr, nullptr, nullptr);
  }
  Transaction(const Transaction&) = delete;
  Transaction& operator=(const Transaction&) = delete;

  void Commit() { Execute(database_, "COMMIT"); }

 private:
  sqlite3* database_;
};

}  // namespace sqlite
