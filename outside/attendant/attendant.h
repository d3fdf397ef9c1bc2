// The attendant of one instance of the data log: has its records moved into the logging databases, at once and then
// after each interval. Each instance has a thread, so that a server which is away holds up only its own records.
// After each transfer of the mail engine's records it sees to the digests and to retention.
#pragma once

#include <optional>

#include "common/log/component_log.h"
#include "datalog/datalog.h"
#include "platform/system/threads.h"

namespace attendant {

class Attendant {
 public:
  Attendant(const logging::ComponentLog& log, LONG instance);  // raises a _com_error
  ~Attendant();                                                // ends a transfer that runs

  // Without waiting for its end.
  void Stop();

 private:
  void Run();
  bool Transfer();  // false when it has left records behind

  const logging::ComponentLog& log_;
  const LONG instance_;
  com::Ptr<IDatalogManage2> manager_;
  DWORD pause_ = 0;  // in milliseconds
  sys::Event stop_{true};
  std::optional<sys::Thread> thread_;
};

}  // namespace attendant
