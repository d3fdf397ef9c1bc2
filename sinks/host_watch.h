// Ends a scan host that has finished none of a client's scans within the time limit while calls wait for it. The
// calls then fail as they do when the host dies.
#pragma once

#include <mutex>

#include "platform/system/guid.h"
#include "platform/system/threads.h"

namespace sinks {

class HostWatch {
 public:
  explicit HostWatch(const GUID& place);  // of the host, as com::CreateInServer has it

  // A call into the scan host, from its making to its end. A host that only answers other calls than scans gains no
  // time by that.
  class Call {
   public:
    enum Kind { kScan, kOther };
    Call(HostWatch* watch, Kind kind);
    ~Call();
    Call(const Call&) = delete;
    Call& operator=(const Call&) = delete;

   private:
    HostWatch& watch_;
    const Kind kind_;
  };

 private:
  void Look();
  DWORD SecondsWaited();

  const GUID place_;
  std::mutex lock_;  // guards the next two
  int calls_ = 0;
  DWORD waiting_since_ = 0;
  sys::TimerQueue timers_;
};

}  // namespace sinks
