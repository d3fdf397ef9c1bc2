#include "outside/svcctl/svcctl.h"

#include <thread>

#include "platform/system/error.h"
#include "platform/system/service.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

using namespace std::chrono_literals;

DWORD SVCDoRestart(const char16_t* service) {
  if (!text::EqualNoCase(text::View(service), kMailServiceHost)) return ERROR_SERVICE_DOES_NOT_EXIST;
  // It has reported that it stops when this returns, so whoever runs afterwards is the new one.
  if (const DWORD error = sys::ControlService(kMailService, kRestartControl)) return error;
  for (const auto end = std::chrono::steady_clock::now() + 30s; std::chrono::steady_clock::now() < end;) {
    sys::ServiceStatus status;
    if (sys::QueryServiceStatus(kMailService, &status) == 0 && status.state == SERVICE_RUNNING) return 0;
    std::this_thread::sleep_for(20ms);
  }
  return ERROR_SERVICE_REQUEST_TIMEOUT;
}
