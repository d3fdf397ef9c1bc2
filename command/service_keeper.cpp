/*
 * Starts the automatic services from one thread and starts them again when they die, with a pause
 * that grows with repeated failures. Run passes each service about once a second to Look, which
 * decides from its Kept record whether to start it, to plan a restart or to leave it alone. These
 * records belong to the thread alone and need no lock. EndServices works without them, so it can
 * also end services that no keeper has started.
 */
#include "command/service_keeper.h"

#include <csignal>
#include <ranges>

#include "platform/system/clock.h"
#include "platform/system/error.h"
#include "platform/system/service_keeping.h"
#include "platform/text/format.h"

namespace {

constexpr DWORD kSecond = 1000;
constexpr DWORD kLookPeriod = kSecond;  // each look wakes every service
constexpr DWORD kLooksAtOneList = 5;    // before the registry is asked again which services there are
constexpr DWORD kFirstPause = kSecond;
constexpr DWORD kLongestPause = 300 * kSecond;  // one that has run so long begins with the first pause again
constexpr DWORD kTimeToStop = 4 * kSecond;
constexpr DWORD kStopLookPeriod = 10;

std::string HowItDied(const std::u16string& name) {
  sys::ServiceStatus status;
  sys::QueryServiceStatus(name, &status);
  if (status.exit_code == 0) return "has died";
  return text::Format("has ended with the error \"%S\"", sys::ErrorText(status.exit_code));
}

}  // namespace

ServiceKeeper::ServiceKeeper(sys::Event* stop, smtp::Journal journal) : stop_(*stop), journal_(std::move(journal)) {
  thread_.emplace([this] { Run(); });
}

ServiceKeeper::~ServiceKeeper() {
  stop_.Set();
  EndServices(kTimeToStop, journal_);  // first, for the thread may wait for a frozen one
  thread_.reset();
  EndServices(kTimeToStop, journal_);  // one that the thread was just starting
}

void ServiceKeeper::Run() {
  std::map<std::u16string, Kept> services;
  std::vector<std::u16string> names;
  DWORD looks = 0;
  do {
    // The list is read at the first look and then at every fifth.
    if (looks++ % kLooksAtOneList == 0) names = sys::AutomaticServices();
    for (const std::u16string& name : names) {
      if (sys::WaitFor(stop_, 0)) return;
      // A name seen for the first time gets a fresh record, which is due with a pause of 0, so
      // Look starts it at once.
      Look(name, &services[name]);
    }
  } while (!sys::WaitFor(stop_, kLookPeriod));
}

void ServiceKeeper::Look(const std::u16string& name, Kept* service) {
  // Somebody else has started it during the pause. The plan is dropped, or a later stop on request
  // would be undone by it.
  if (service->is_due_for_death && !sys::HasServiceDied(name)) service->is_due = service->is_due_for_death = false;
  if (service->is_due) {
    if (sys::TickCount() - service->since >= service->pause) Start(name, service);
  } else if (sys::HasServiceDied(name)) {
    // PlanRestart doubles the pause, and raises 0 to the first pause.
    if (sys::TickCount() - service->since >= kLongestPause) service->pause = 0;
    PlanRestart(name, service, HowItDied(name));
    // Must follow PlanRestart, which replaces the whole record and so clears this flag.
    service->is_due_for_death = true;
  } else if (sys::IsServiceBreakOver(name)) {
    Start(name, service);
  }
}

void ServiceKeeper::Start(const std::u16string& name, Kept* service) {
  const DWORD error = sys::StartService(name);
  *service = {.pause = service->pause, .since = sys::TickCount(), .is_due = false};
  // One that runs already is as good as started; this is how services left by a killed server are
  // taken over.
  if (error == ERROR_SUCCESS || error == ERROR_SERVICE_ALREADY_RUNNING) return;
  PlanRestart(name, service, text::Format("does not start: \"%S\"", sys::ErrorText(error)));
}

// The pauses run 1, 2, 4 and so on up to 256 s, then stay at 300 s. The new record is due by
// default. Once the end has begun, the journal is spared a restart that will not come.
void ServiceKeeper::PlanRestart(const std::u16string& name, Kept* service, const std::string& fault) {
  *service = {.pause = std::clamp(2 * service->pause, kFirstPause, kLongestPause), .since = sys::TickCount()};
  if (sys::WaitFor(stop_, 0)) return;
  journal_(text::Format("The service %S %s. It is started again in %lu s.", name, fault, service->pause / kSecond));
}

void EndServices(DWORD milliseconds, const smtp::Journal& journal) {
  const DWORD start = sys::TickCount();
  const std::vector<std::u16string> names = sys::AutomaticServices();
  std::vector<std::u16string> asked;  // one that comes up only afterwards knows of no stop, and is not waited for
  for (const std::u16string& name : names | std::views::reverse) {
    if (sys::SignalService(name, SIGTERM)) {
      asked.push_back(name);
    } else {
      sys::ControlService(name, SERVICE_CONTROL_STOP);  // that of another account takes no signal from this one
    }
  }
  // The time given is for all of them together, counted from the first request. Signal 0 only asks
  // whether the process is still there.
  for (const std::u16string& name : asked) {
    while (sys::SignalService(name, 0) && sys::TickCount() - start < milliseconds) sys::Sleep(kStopLookPeriod);
    if (!sys::SignalService(name, SIGKILL)) continue;
    journal(text::Format("The service %S has not stopped in time and is killed.", name));
    // Waits up to a second for the killed process to be gone.
    for (int i = 0; i < 100 && sys::SignalService(name, 0); ++i) sys::Sleep(kStopLookPeriod);
  }
}
