// A service for the tests, by the name in its first argument. It notes its starts (+) and stops (-) in a file of the
// installation. With a second argument it ends while it is still starting.
#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/system/service.h"
#include "platform/system/wait.h"
#include "platform/text/convert.h"

namespace {

void Note(char what, const std::string& name) {
  sys::File file;
  file.Open(sys::TempFolder() + "/order", {.disposition = sys::Disposition::kOpenAlways, .append = true});
  file.Write(what + name + ' ');
}

}  // namespace

int main(int count, char** arguments) {
  constexpr DWORD kLongestTest = 60000;  // a failed test leaves no process behind
  if (count < 2) return 1;
  const std::string name = arguments[1];
  sys::Event stop(true);
  sys::ServiceHost host(text::FromUtf8(name), [&](DWORD control) {
    if (control == SERVICE_CONTROL_STOP) stop.Set();
  });
  host.Report({.state = SERVICE_START_PENDING, .check_point = 1, .wait_hint = 100});
  if (count > 2) return 1;
  Note('+', name);
  host.Report({.state = SERVICE_RUNNING});
  WaitFor(stop, kLongestTest);
  Note('-', name);
  return 0;
}
