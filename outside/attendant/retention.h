// Once a day, removes the records that are older than the administrator wants to keep them; and what failed reports
// have left.
#pragma once

#include <functional>

#include "outside/attendant/chore.h"

namespace attendant {

class Retention {
 public:
  Retention(const logging::ComponentLog& log, std::function<bool()> is_stopping)
      : log_(log), trouble_(log), is_stopping_(std::move(is_stopping)) {}

  // A failure is logged, and the next call tries again.
  void AfterTransfer();

 private:
  static void RemoveReportData();
  void RemoveBefore(std::chrono::local_days first_kept) const;

  const logging::ComponentLog& log_;
  LastingTrouble trouble_;
  const std::function<bool()> is_stopping_;
  std::optional<std::chrono::local_days> done_on_;
};

}  // namespace attendant
