/*
 * Turns the periods in the settings into repeating timers, each of which sets an event when it
 * fires. Arm compares each setting with the one it last stored; on a difference it takes the old
 * timer off the queue, gets the new interval from PeriodMilliseconds and adds a timer for it.
 */
#include "jobs/jobsvc/timers.h"

namespace jobs {
namespace {

// 50 days would be 4,320,000,000 ms, more than the 4,294,967,295 that a DWORD holds.
constexpr LONGLONG kLongestSeconds = 49 * 24 * 3600;  // the queue counts milliseconds in 32 bits

struct Kind {
  LONG CSvcParameters::*period;
  LONGLONG seconds;  // of its unit
  const char *chain, *timer, *unit, *short_unit;
};
constexpr Kind kKinds[kChains] = {
    {&CSvcParameters::upload_period_hrs, 3600, "upload", "SVC_EV_TRXUPTIMER", "hours", "hrs"},
    {&CSvcParameters::download_period_hrs, 3600, "download", "SVC_EV_TRXDOWNTIMER", "hours", "hrs"},
    {&CSvcParameters::merge_period_mins, 60, "merge", "SVC_EV_MERGETIMER", "mins", "mins"},
};

}  // namespace

std::optional<DWORD> PeriodMilliseconds(Chain chain, const CSvcParameters& settings) {
  const LONG period = settings.*kKinds[chain].period;
  if (period <= 0) return std::nullopt;
  const Chain rarer = settings.download_period_hrs < settings.upload_period_hrs ? kUpload : kDownload;
  // With upload every 2 hours and download every hour, upload gets 7200 + 15 seconds and download
  // 3600 + 35. With equal periods download gets the 15.
  const LONGLONG offset = chain == kMerge ? 5 : chain == rarer ? 15 : 35;
  return DWORD(std::min(period * kKinds[chain].seconds + offset, kLongestSeconds) * 1000);
}

void Timers::Arm(const CSvcParameters& settings) {
  for (const Chain chain : {kUpload, kDownload, kMerge}) {
    const Kind& kind = kKinds[chain];
    Timer& timer = timers_[chain];
    const LONG period = settings.*kind.period;
    // The stored period starts at 0, so a first setting of 0 counts as no change and adds no
    // timer.
    if (period == timer.period) {
      log_.Info("ResetWaitEvents - No change in %s period; waitable timer %s remains set at %d %s", kind.chain,
                kind.timer, period, kind.short_unit);
      continue;
    }
    if (timer.id) queue_.Remove(*std::exchange(timer.id, std::nullopt));
    if (const std::optional<DWORD> milliseconds = PeriodMilliseconds(chain, settings)) {
      // The callback keeps a reference into timers_, which is declared before queue_ and so is
      // destroyed after it.
      timer.id = queue_.Add([&timer] { timer.due.Set(); }, *milliseconds, *milliseconds);
    }
    timer.period = period;
    log_.Info("ResetWaitEvents - Setting waitable timer %s to a period of %d %s", kind.timer, period, kind.unit);
  }
}

void Timers::TryAgain(std::function<void()> callback) {
  constexpr DWORD kPause = 30'000;
  // The id is dropped, so a retry cannot be taken off the queue again.
  queue_.Add(std::move(callback), kPause, 0);
}

}  // namespace jobs
