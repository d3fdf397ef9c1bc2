/*
 * Reads a counter from the registry and keeps its last value in an atomic, which the timer's
 * callback and the callers share. initPolling has to succeed first, since it opens the key that
 * the later reads go through. Start then has a timer read the counter again and report each
 * successful reading.
 */
#include "common/context/refresh_poller.h"

#include "outside/relayproxy/relayproxy.h"
#include "platform/com/error.h"
#include "platform/text/format.h"

namespace context {
namespace {

using namespace relayproxy;

constexpr DWORD kUsualPeriod = 10'000, kShortestPeriod = 10;

}  // namespace

bool CPoll_CtxRefresh::initPolling(const std::u16string& product_key) {
  const std::u16string path = product_key + kRefreshKey;
  if (const DWORD error = settings_.Open(sys::RegRoot::kLocalMachine, path); error != ERROR_SUCCESS) {
    log_error_(text::Format(u"Failed to open ENGCFG key[%s],WinErr[%lu]", path, error));
    return false;
  }
  const std::optional<DWORD> counter = settings_.Number(kRefreshCounter);
  if (!counter) {
    log_error_(text::Format(u"Failed reading refresh value in [%s],GetLastError[%lu]", path, ERROR_FILE_NOT_FOUND));
    return false;
  }
  refresh_ = *counter;
  // A missing period does not equal 0, so the stored value stays in use.
  reads_at_once_ = settings_.Number(kRefreshPeriod) == 0u;
  return true;
}

DWORD CPoll_CtxRefresh::refresh() const {
  return reads_at_once_ ? settings_.Number(kRefreshCounter).value_or(refresh_) : refresh_.load();
}

DWORD CPoll_CtxRefresh::RefreshOfThisMoment() {
  if (const std::optional<DWORD> counter = settings_.Number(kRefreshCounter)) refresh_ = *counter;
  return refresh_;
}

void CPoll_CtxRefresh::Start(std::function<void(DWORD)> polled) {
  const auto poll = [this, polled = std::move(polled)] {
    const std::optional<DWORD> counter = settings_.Number(kRefreshCounter);
    if (!counter) return log_error_(u"Failed reading refresh value");
    // The new value is stored before polled runs, so polled can compare its argument with
    // refresh().
    com::Guard([&] { return polled(refresh_.exchange(*counter)), S_OK; });
  };
  // A missing period becomes 10000 and 0 becomes 10, so the timer runs even when refresh() reads
  // the registry itself.
  const DWORD period = std::max(settings_.Number(kRefreshPeriod).value_or(kUsualPeriod), kShortestPeriod);
  timers_ = std::make_unique<sys::TimerQueue>();
  timers_->Add(poll, period, period);
}

}  // namespace context
