// The service that the tests start. Its first argument tells how it behaves; all of them, and the controls that it
// gets, lie in files of the installation.
#include <unistd.h>

#include "platform/system/error.h"
#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/system/named_event.h"
#include "platform/system/named_mutex.h"
#include "platform/system/path.h"
#include "platform/system/service.h"
#include "platform/system/wait.h"

namespace {

constexpr DWORD kLongestTest = 60000;  // a failed test leaves no process behind

void Write(const char* file, const std::string& text) {
  sys::ReplaceFile(sys::JoinPath(sys::TempFolder(), file), text);
}

int Run() {
  sys::Event stop(true);
  std::unique_ptr<sys::ServiceHost> host;
  host = std::make_unique<sys::ServiceHost>(u"Test Service", [&](DWORD control) {
    Write("control", std::to_string(control));
    if (control != SERVICE_CONTROL_STOP) return;
    host->Report({.state = SERVICE_STOP_PENDING, .check_point = 7, .wait_hint = 100});
    stop.Set();
  });
  if (!host->is_valid()) return int(sys::LastError());
  host->Report({.state = SERVICE_RUNNING});
  WaitFor(stop, kLongestTest);
  return 0;
}

}  // namespace

int main(int count, char** arguments) {
  const std::string behaviour = count > 1 ? arguments[1] : "run";
  std::string list = std::to_string(getpid());
  for (int i = 1; i < count; ++i) list.append(1, '\n').append(arguments[i]);
  Write("arguments", list);
  if (behaviour == "quit") return 0;
  if (behaviour == "fail") {
    sys::ServiceHost(u"Test Service", [](DWORD) {}).Report({.exit_code = ERROR_ACCESS_DENIED});
    return 1;
  }
  if (behaviour == "hang") {
    const sys::NamedMutex hanging(u"hanging", true);
    return int(sleep(60));
  }
  if (behaviour == "late") WaitFor(*sys::NamedEvent::Create(u"begin", true), kLongestTest);
  return Run();
}
