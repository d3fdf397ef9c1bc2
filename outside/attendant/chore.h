// What the attendant's work behind a transfer has in common: local time, config.mdb, and trouble that is told once.
#pragma once

#include <chrono>
#include <string>

#include "common/log/component_log.h"
#include "platform/ado/ado.h"

namespace attendant {

// Local time, as the records have it.
using Moment = std::chrono::local_seconds;

Moment LocalNow();
text::OleDate ToOleDate(Moment moment);
Moment ToMoment(text::OleDate date);

std::u16string SettingsFile();
// The reason of the exception that is being handled.
std::string CurrentReason();

// A trouble that every round meets again. It is logged when it begins, and when its words change.
class LastingTrouble {
 public:
  explicit LastingTrouble(const logging::ComponentLog& log) : log_(log) {}

  void Warning(const std::string& words) {
    if (std::exchange(words_, words) != words) log_.Warning("%s", words);
  }
  void Error(const std::string& words) {
    if (std::exchange(words_, words) != words) log_.Error("%s", words);
  }
  void End() { words_.clear(); }

 private:
  const logging::ComponentLog& log_;
  std::string words_;
};

}  // namespace attendant
