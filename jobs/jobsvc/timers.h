// The three timers of the service, by the periods in the settings.
#pragma once

#include <array>
#include <functional>
#include <optional>

#include "jobs/jobslib/banner_log.h"
#include "jobs/jobslib/svc_parameters.h"
#include "platform/system/threads.h"

namespace jobs {

enum Chain : size_t { kUpload, kDownload, kMerge, kChains };

// Some seconds more than the setting says, so that two timers seldom meet. Nothing for no timer.
std::optional<DWORD> PeriodMilliseconds(Chain chain, const CSvcParameters& settings);

class Timers {
 public:
  explicit Timers(const BannerLog& log) : log_(log) {}

  // A timer whose own period is the same as before keeps its pace.
  void Arm(const CSvcParameters& settings);
  // Once, in half a minute.
  void TryAgain(std::function<void()> callback);
  // It stays set until it is reset.
  sys::Event& due(Chain chain) { return timers_[chain].due; }

 private:
  struct Timer {
    sys::Event due{true};
    LONG period = 0;  // as in the settings
    std::optional<DWORD> id;
  };

  const BannerLog& log_;
  std::array<Timer, kChains> timers_;
  sys::TimerQueue queue_;
};

}  // namespace jobs
