// For how long no look-up has succeeded, in the whole process: a mail passes two engines, and the administrator is told
// once. Any thread may use it.
#pragma once

#include <mutex>
#include <optional>

#include "platform/text/types.h"

namespace recipcheck {

class Outage {
 public:
  static Outage& OfProcess();

  void End();
  // After a failure: true once, when they have gone on for five minutes.
  bool WantsNotice();

 private:
  std::mutex lock_;  // guards the next two
  std::optional<DWORD> start_;
  bool is_told_ = false;
};

}  // namespace recipcheck
