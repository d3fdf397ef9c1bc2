// A service and all that depend on it, stopped for some work and started again. It blocks: for a worker.
#pragma once

#include <list>
#include <optional>
#include <string>
#include <vector>

#include "platform/system/service_keeping.h"

namespace console {

class StoppedServices {
 public:
  // The name of one that has not stopped; the rest are then left running. One that is not installed counts as stopped.
  std::optional<std::u16string> StopServiceWithDependants(const std::u16string& name);
  // Those that ran, each before those that depend on it. The names of those that have not come back,
  // but for those that wait for the mail server's next start.
  std::vector<std::u16string> StartAgain();

 private:
  bool Stop(const std::u16string& name);

  std::vector<std::u16string> stopped_;
  std::list<sys::ServiceBreak> breaks_;  // one for each of them
};

}  // namespace console
