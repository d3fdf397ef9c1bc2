// Services of the suite, registered below HKLM\SYSTEM\CurrentControlSet\Services\<name>. A running one reports its
// state and receives controls through a socket in run/; SIGTERM is the stop control; a dead process reads as stopped.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/text/types.h"

enum : DWORD {
  SERVICE_STOPPED = 1,
  SERVICE_START_PENDING = 2,
  SERVICE_STOP_PENDING = 3,
  SERVICE_RUNNING = 4,
  SERVICE_CONTINUE_PENDING = 5,
  SERVICE_PAUSE_PENDING = 6,
  SERVICE_PAUSED = 7,
};
// 128 to 255 are the services' own.
enum : DWORD {
  SERVICE_CONTROL_STOP = 1,
  SERVICE_CONTROL_PAUSE = 2,
  SERVICE_CONTROL_CONTINUE = 3,
  SERVICE_CONTROL_INTERROGATE = 4,
  SERVICE_CONTROL_SHUTDOWN = 5,
};
enum : DWORD { SERVICE_AUTO_START = 2, SERVICE_DEMAND_START = 3, SERVICE_DISABLED = 4 };

namespace sys {

struct ServiceConfig {
  std::u16string display_name = {};
  std::string program = {};  // path of the program file, with its arguments
  DWORD start_type = SERVICE_DEMAND_START;
  std::u16string account = {};
  std::vector<std::u16string> depends_on = {};
  std::u16string description = {};
};
struct ServiceStatus {
  DWORD state = SERVICE_STOPPED;
  DWORD check_point = 0;
  DWORD wait_hint = 0;  // milliseconds
  DWORD exit_code = 0;  // of a stopped one: what it last reported
};

// Each returns an error number, 0 for success.
PLATFORM_API DWORD CreateService(std::u16string_view name, const ServiceConfig& config);
PLATFORM_API DWORD DeleteService(std::u16string_view name);  // a running one is marked and goes when it has stopped
PLATFORM_API DWORD QueryServiceConfig(std::u16string_view name, ServiceConfig* config);
PLATFORM_API DWORD ChangeServiceConfig(std::u16string_view name, const ServiceConfig& config);
PLATFORM_API DWORD QueryServiceStatus(std::u16string_view name, ServiceStatus* status);

// Runs the program under the caller's account and waits for its first report. One that doesn't report in time is ended.
PLATFORM_API DWORD StartService(std::u16string_view name);
PLATFORM_API void SetServiceStartTimeOut(DWORD milliseconds);  // for tests; 30 seconds unless set

// Returns when the service has handled the control. One that is about to start or stop takes none.
PLATFORM_API DWORD ControlService(std::u16string_view name, DWORD control);

// Those that need the service to run, directly or through others; each stands before those that it needs itself.
PLATFORM_API std::vector<std::u16string> DependentServices(std::u16string_view name);

// Whether StartService started this process. Ask before there is a ServiceHost.
PLATFORM_API bool WasStartedAsService();

// The service's side: reports to whoever asks and hands controls to `control` on a thread of its own. It is starting
// until the first report, and over with the report that it has stopped.
class PLATFORM_API ServiceHost {
 public:
  // When an instance of the service runs already, is_valid() is false and LastError is 1056.
  ServiceHost(std::u16string_view name, std::function<void(DWORD control)> control);
  ~ServiceHost();  // reports stopped
  ServiceHost(const ServiceHost&) = delete;
  ServiceHost& operator=(const ServiceHost&) = delete;
  bool is_valid() const { return state_ != nullptr; }
  void Report(const ServiceStatus& status);

 private:
  struct State;
  std::unique_ptr<State> state_;
};

}  // namespace sys
