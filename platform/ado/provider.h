// What a kind of database has to do for connections, recordsets and commands. One thread at a time uses a provider.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "platform/ado/ado.h"
#include "platform/ado/chunks.h"
#include "platform/ado/rows.h"

namespace ado {

struct Request {
  enum Kind { kStatement, kProcedure };

  std::string text;                       // a statement in the suite's dialect, or a name
  std::vector<com::Variant> values = {};  // of its parameters
  Lock lock = Lock::kReadOnly;
  Kind kind = kStatement;
  bool is_look_up = false;  // see look_up.h
};

struct Outcome {
  std::shared_ptr<Rows> rows;  // null for a statement that yields no columns
  LONG affected = 0;
};

// What a field was set to: a value, or bytes that came piece by piece.
struct NewValue {
  com::Variant value;
  std::unique_ptr<Chunks> chunks;
};
using Changes = std::map<size_t, NewValue>;  // by column

// The records of a table by their ids, which rows that were fetched for changing have.
class Records {
 public:
  // These two leave in `rows` what the database has made of the values. None of the values has chunks.
  virtual void Insert(Rows* rows, const Changes& changes) = 0;
  virtual void Update(Rows* rows, size_t row, const Changes& changes) = 0;
  virtual void Delete(const Rows& rows, size_t row) = 0;
  // Of a value that was left in the database.
  virtual std::string Read(const Rows& rows, size_t row, size_t column, size_t offset, size_t size) = 0;

 protected:
  ~Records() = default;
};

class Provider {
 public:
  virtual ~Provider() = default;

  // Whether another database has taken the place of this one.
  virtual bool IsReplaced() { return false; }

  virtual Outcome Run(const Request& request) = 0;
  // See look_up.h. True where only a question could tell.
  virtual bool MayHave(const std::string&, const std::string&, const std::vector<std::u16string>&) { return true; }
  virtual void RunNative(const std::string& script) = 0;
  // The query behind a schema look-up. Its one parameter is the name to which it is restricted, or "".
  virtual std::string_view QueryOf(Schema schema) const = 0;

  // Adds a record to the table of `shape`.
  virtual void Append(const Rows& shape, const Changes& changes) = 0;
  virtual Records* records() = 0;  // null where rows have no ids

  virtual void Begin() = 0;
  virtual void Commit() = 0;
  virtual void Rollback() = 0;                 // never fails
  virtual bool IsTransactionOpen() const = 0;  // false also when a failure has ended it
};

}  // namespace ado
