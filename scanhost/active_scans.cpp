/*
 * Waits until no scan is counted any more, looking once a second, and gives up after thirty looks.
 */
#include "scanhost/active_scans.h"

#include "platform/system/clock.h"
#include "platform/system/trace.h"

namespace {

constexpr int kMostWaits = 30;
constexpr DWORD kWaitMilliseconds = 1000;

}  // namespace

bool ActiveScan::WaitForAll(const std::function<void()>& report) {
  if (count_ == 0) {
    sys::Trace("scanhost: 1. sending stop signal");
    return true;
  }
  sys::Trace("scanhost: entering wait state...");
  for (int waits = 1;; ++waits) {
    sys::Sleep(kWaitMilliseconds);
    // Looked at before the limit, so scans that end during the thirtieth second still count as
    // finished; report runs only after waits 1 to 29.
    if (count_ == 0) break;
    if (waits == kMostWaits) {
      sys::Trace("scanhost: some threads did not finish in timely fashion, terminating process");
      return false;
    }
    report();
  }
  sys::Trace("scanhost: 2. sending stop signal");
  sys::Trace("scanhost: finished wait state");
  return true;
}
