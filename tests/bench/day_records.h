// The day's records on a database server, and what gets into their way: the server refuses connections or logins, and a
// cache is locked by another program or belongs to another account. Then it tells whether each record has arrived once.
#pragma once

#include <optional>

#include "platform/system/threads.h"
#include "platform/testing/database_server.h"
#include "tests/served_suite.h"

namespace suite_testing {

class DayRecords {
 public:
  explicit DayRecords(const SuiteDriver& suite);
  ~DayRecords() { EndTroubles(); }

  // One after the other, again and again. A cache is locked for a fifth of the time that is given.
  void BeginTroubles(std::chrono::seconds day);
  void EndTroubles();

  size_t Waiting() const;  // in the caches
  bool Account() const;

 private:
  void LockCache(DWORD time);
  void CloseCache(DWORD time);
  void StopServer(DWORD time);
  void RefuseLogins(DWORD time);
  bool Last(DWORD milliseconds) { return !sys::WaitFor(ends_, milliseconds); }

  testing_support::DatabaseServer server_;
  sys::Event ends_{true};
  std::optional<sys::Thread> troubles_;
};

}  // namespace suite_testing
