// The lock by which those who have a database file open keep away whoever wants to move it: on this system an open file
// can be moved, and its writer goes on writing into it. The lock is a file of its own in run/, because closing a second
// descriptor of the database would drop SQLite's locks.
#pragma once

#include <string>

namespace ado {

class UseLock {
 public:
  explicit UseLock(const std::string& database);
  ~UseLock();

  bool TryShared();  // an account that may not make the lock's file goes without it
  bool TryExclusive();

 private:
  int descriptor_;
};

}  // namespace ado
