// The statements that a connection has prepared, kept for their next use.
#pragma once

#include <memory>
#include <string>
#include <unordered_map>

#include "platform/system/sqlite.h"

namespace ado {

// Takes a statement back to its start: its locks and its values go.
struct StatementReset {
  void operator()(sqlite3_stmt* statement) const;
};
using StatementInUse = std::unique_ptr<sqlite3_stmt, StatementReset>;

class Statements {
 public:
  // Only one may be in use at a time. Refuses a text of several statements, and one that breaks off at a zero.
  StatementInUse Get(sqlite3* database, const std::string& sql);
  void Clear() { by_text_.clear(); }

 private:
  std::unordered_map<std::string, sqlite::Statement> by_text_;
};

}  // namespace ado
