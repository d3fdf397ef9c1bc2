/*
 * Calls a refresh function when a counter in the registry changes, and again at each look as long
 * as the last attempt failed. Start reads the counter, runs the first refresh and sets the timer
 * for Poll; last_value_ and is_refreshed_ carry the outcome from one look to the next. Without a
 * counter only the first refresh runs.
 */
#include "listrouting/refresh_poller.h"

namespace listroute {
namespace {

constexpr DWORD kPeriod = 10'000;
constexpr char16_t kCounter[] = u"refresh";

}  // namespace

// The counter comes first: a change while the lists are read is seen at the next look.
void CPoll_CtxRefresh::Start(const std::function<bool()>& first_refresh) {
  const bool has_counter = OpenCounter();
  is_refreshed_ = first_refresh();
  if (!has_counter) return;
  timers_ = std::make_unique<sys::TimerQueue>();
  timers_->Add([this] { com::Guard([this] { return Poll(), S_OK; }); }, kPeriod, kPeriod);
}

bool CPoll_CtxRefresh::OpenCounter() {
  const std::u16string path = module_.Text(MCXPROP_BASEREGKEY) + u"\\Engines\\ENGCFG";
  if (const DWORD error = settings_.Open(sys::RegRoot::kLocalMachine, path); error != ERROR_SUCCESS) {
    module_.Error(u"Failed to open ENGCFG key[%s],WinErr[%lu]", path, error);
    return false;
  }
  const std::optional<DWORD> value = settings_.Number(kCounter);
  if (!value) {
    module_.Error(u"Failed reading refresh value in [%s],GetLastError[%lu]", path, ERROR_FILE_NOT_FOUND);
    return false;
  }
  module_.Trace(u"refresh[%lu]", *value);
  last_value_ = *value;
  return true;
}

void CPoll_CtxRefresh::Poll() {
  const std::optional<DWORD> value = settings_.Number(kCounter);
  if (!value) return module_.Error(u"Failed reading refresh value");
  if (*value == last_value_ && is_refreshed_) return;
  module_.Trace(u"refresh[%lu][%lu]", last_value_, *value);
  last_value_ = *value;
  // Set before the call, so that an exception from refresh_ also leads to another attempt at the
  // next look.
  is_refreshed_ = false;
  is_refreshed_ = refresh_();
}

}  // namespace listroute
