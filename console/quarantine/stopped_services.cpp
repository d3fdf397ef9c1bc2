#include "console/quarantine/stopped_services.h"

#include <ranges>

#include "console/common/services.h"
#include "console/common/settings.h"
#include "platform/system/clock.h"
#include "platform/system/error.h"

namespace console {
namespace {

constexpr DWORD kPatience = 120'000, kLookPeriod = 100;

// The state in which the service comes to rest; at the end of the patience, whichever it has.
int StateAfter(const std::u16string& name, const std::function<bool(int state)>& is_passing) {
  const DWORD start = sys::TickCount();
  for (;; sys::Sleep(kLookPeriod)) {
    const int state = GetServiceStatus(name);
    if (!is_passing(state) || sys::TickCount() - start > kPatience) return state;
  }
}

bool IsPending(int state) {
  return state == SERVICE_START_PENDING || state == SERVICE_STOP_PENDING;
}

// An automatic one is left to the mail server, now or at its next start: else it would run on under this account.
bool StartServiceAndWait(const std::u16string& name) {
  g_consoleSettings.Log(kInfo, u"Starting service %s", name);
  if (GetServiceStatus(name) == SERVICE_RUNNING) {
    g_consoleSettings.Log(kInfo, u"Service %s is already started.", name);
    return true;
  }
  // The process of a service that has reported its end may take a moment to go.
  DWORD error = ERROR_SUCCESS;
  const bool is_kept = GetServiceStartupType(name) == SERVICE_AUTO_START;
  const auto has_keeper = [] { return GetServiceStatus(kMailService) == SERVICE_RUNNING; };
  StateAfter(name, [&](int state) {
    if (state != SERVICE_STOPPED) return state != SERVICE_RUNNING;
    return is_kept ? has_keeper() : (error = sys::StartService(name)) == ERROR_SERVICE_ALREADY_RUNNING;
  });
  if (is_kept && !has_keeper()) return true;
  if (error != ERROR_SUCCESS && error != ERROR_SERVICE_ALREADY_RUNNING) {
    g_consoleSettings.Log(kError, u"StartService failed (%d)", error);
    return false;
  }
  g_consoleSettings.Log(kInfo, u"Service start pending...");
  if (StateAfter(name, IsPending) != SERVICE_RUNNING) return false;
  g_consoleSettings.Log(kInfo, u"Service %s started successfully.", name);
  return true;
}

}  // namespace

std::optional<std::u16string> StoppedServices::StopServiceWithDependants(const std::u16string& name) {
  std::vector<std::u16string> names = sys::DependentServices(name);
  names.push_back(name);
  for (const std::u16string& each : names)
    if (!Stop(each)) return each;
  g_consoleSettings.Log(kInfo, u"Services stopped");
  return std::nullopt;
}

bool StoppedServices::Stop(const std::u16string& name) {
  g_consoleSettings.Log(kInfo, u"Stoping service %s", name);
  sys::ServiceStatus status;
  if (sys::QueryServiceStatus(name, &status) == ERROR_SERVICE_DOES_NOT_EXIST) return true;
  if (StateAfter(name, IsPending) == SERVICE_STOPPED) {
    g_consoleSettings.Log(kInfo, u"Service %s is already stopped.", name);
    return true;
  }
  stopped_.push_back(name);  // also if it seems to refuse: it may stop all the same
  breaks_.emplace_back(name);
  if (sys::ControlService(name, SERVICE_CONTROL_STOP) != ERROR_SUCCESS && GetServiceStatus(name) == SERVICE_RUNNING)
    return false;
  if (StateAfter(name, [](int state) { return state != SERVICE_STOPPED; }) != SERVICE_STOPPED) return false;
  g_consoleSettings.Log(kInfo, u"Service %s stopped.", name);
  return true;
}

std::vector<std::u16string> StoppedServices::StartAgain() {
  std::vector<std::u16string> failed;
  for (const std::u16string& name : stopped_ | std::views::reverse) {
    breaks_.pop_back();
    if (!StartServiceAndWait(name)) failed.push_back(name);
  }
  stopped_.clear();
  g_consoleSettings.Log(kInfo, u"Services started");
  return failed;
}

}  // namespace console
