#include "pullsvc/service_setup.h"

#include "platform/system/clock.h"
#include "platform/system/error.h"
#include "platform/system/installation.h"
#include "platform/system/service.h"
#include "platform/text/format.h"

namespace pullsvc {
namespace {

constexpr DWORD kTimeToStop = 30'000;
constexpr DWORD kLookPeriod = 20;

void Require(DWORD error, const char* otherwise) {
  if (error != ERROR_SUCCESS) throw std::runtime_error(text::Format("%s: %S", otherwise, sys::ErrorText(error)));
}

}  // namespace

bool IsServiceRunning(const std::u16string& name) {
  sys::ServiceStatus status;
  const DWORD error = sys::QueryServiceStatus(name, &status);
  if (error != ERROR_SERVICE_DOES_NOT_EXIST) Require(error, "Couldn't open service");
  return status.state != SERVICE_STOPPED;
}

// One that is starting takes no control yet, so it is asked until it has ended.
bool StopRunningService(const std::u16string& name) {
  if (!IsServiceRunning(name)) return false;
  const DWORD start = sys::TickCount();
  while (sys::ControlService(name, SERVICE_CONTROL_STOP) != ERROR_SERVICE_NOT_ACTIVE) {
    if (sys::TickCount() - start >= kTimeToStop) Require(ERROR_SERVICE_REQUEST_TIMEOUT, "The service does not stop");
    sys::Sleep(kLookPeriod);
  }
  return true;
}

void InstallService(const std::u16string& name, const std::vector<std::u16string>& dependencies) {
  RemoveService(name);
  const sys::ServiceConfig config = {.display_name = name,
                                     .program = '"' + sys::ProgramPath() + '"',
                                     .start_type = SERVICE_AUTO_START,
                                     .depends_on = dependencies};
  Require(sys::CreateService(name, config), "Couldn't create service");
}

void RemoveService(const std::u16string& name) {
  StopRunningService(name);
  const DWORD error = sys::DeleteService(name);
  if (error != ERROR_SERVICE_DOES_NOT_EXIST) Require(error, "Service could not be deleted");
}

}  // namespace pullsvc
