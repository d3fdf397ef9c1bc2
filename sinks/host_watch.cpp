/*
 * A timer checks once a second how long the calls into a scan host have gone without a finished
 * scan, and ends the host when that time reaches the configured limit. Each Call object counts
 * itself in and out and moves the start of the wait, under the same lock that the check takes.
 */
#include "sinks/host_watch.h"

#include "platform/com/ending_servers.h"
#include "platform/system/clock.h"
#include "platform/system/product_key.h"
#include "platform/system/registry.h"
#include "platform/text/format.h"
#include "scanhost/scanhost.h"
#include "sinks/log.h"

namespace sinks {
namespace {

constexpr DWORD kSecond = 1000;
constexpr DWORD kUsualLimit = 180;

// In seconds; 0 for none.
DWORD ReadTimeLimit() {
  sys::RegKey config;
  config.Open(sys::RegRoot::kLocalMachine, sys::ProductKey() + u"\\Config");
  return config.Number(u"ScanTimeLimit").value_or(kUsualLimit);
}

}  // namespace

HostWatch::HostWatch(const GUID& place) : place_(place) {
  timers_.Add([this] { Look(); }, kSecond, kSecond);
}

HostWatch::Call::Call(HostWatch* watch, Kind kind) : watch_(*watch), kind_(kind) {
  const std::lock_guard hold(watch_.lock_);
  // Only the first of overlapping calls starts the clock. Later ones join the running wait and
  // cannot prolong it.
  if (watch_.calls_++ == 0) watch_.waiting_since_ = sys::TickCount();
}

HostWatch::Call::~Call() {
  const std::lock_guard hold(watch_.lock_);
  --watch_.calls_;
  if (kind_ == kScan) watch_.waiting_since_ = sys::TickCount();
}

DWORD HostWatch::SecondsWaited() {
  const std::lock_guard hold(lock_);
  return calls_ == 0 ? 0 : (sys::TickCount() - waiting_since_) / kSecond;
}

void HostWatch::Look() {
  if (SecondsWaited() == 0) return;
  const DWORD limit = ReadTimeLimit();
  if (limit == 0 || SecondsWaited() < limit) return;
  const std::string fault = text::Format("The scan host has finished no scan for %lu s", limit);
  const bool is_ended = com::EndLocalServer(CLSID_ScanEngine, fault + " and is ended. A new one takes over.", place_);
  LogError(is_ended ? u"%S and is ended" : u"%S and cannot be ended", fault);
  const std::lock_guard hold(lock_);
  // Whether or not the host could be ended, the next attempt comes a full limit later and not in
  // the next second.
  waiting_since_ = sys::TickCount();
}

}  // namespace sinks
