// Tells the person which of the suite's services do not run.
#pragma once

#include <memory>
#include <vector>

#include "platform/system/threads.h"

namespace console {

// Each finding is logged, and is a notice. Those that follow from a stopped mail server are only logged. As long as
// this lives, the notice of a stopped service goes when the service runs, and that of the mail server comes when it
// stops.
class ServiceNotices {
 public:
  ServiceNotices();

 private:
  void Watch(int notice, const char16_t* service, bool is_shown);
  void WatchRefusals();

  const std::shared_ptr<int> alive_ = std::make_shared<int>();
  sys::TimerQueue timers_;
};

// For a service that only one node needs: which of the two texts apply to it. Each finding is logged.
std::vector<int> FindingsOn(const char16_t* service, int disabled, int stopped);

}  // namespace console
