// jobsvc: the service that exchanges lists and tokens with other servers. It idles until the server has a role, and
// runs in the foreground when it is started by hand.
#include <cstdio>

#include "jobs/jobslib/settings.h"
#include "jobs/jobsvc/service.h"
#include "platform/system/clock.h"
#include "platform/system/error.h"
#include "platform/system/installation.h"
#include "platform/system/service.h"
#include "platform/text/format.h"

namespace {

constexpr DWORD kTimeToStop = 500;

DWORD Install() {
  return sys::CreateService(jobs::kService, {.display_name = u"Orvel Quillon Enterprise Transfer Service",
                                             .program = '"' + sys::ProgramPath() + '"',
                                             .start_type = SERVICE_AUTO_START});
}

// One that takes longer to stop goes when it has.
DWORD Remove() {
  if (sys::ControlService(jobs::kService, SERVICE_CONTROL_STOP) == ERROR_SUCCESS) sys::Sleep(kTimeToStop);
  return sys::DeleteService(jobs::kService);
}

int ExitCode(const char* failure, DWORD error) {
  if (error == ERROR_SUCCESS) return 0;
  std::fputs(text::Format("jobsvc: %s: %S\n", failure, sys::ErrorText(error)).c_str(), stderr);
  return 1;
}

}  // namespace

int main(int count, char** arguments) {
  const std::string_view option = count == 2 ? arguments[1] : "";
  if (count == 1) return ExitCode("the service does not start", jobs::QLS_TransferService_Main());
  if (option == "-install") return ExitCode("the service cannot be installed", Install());
  if (option == "-remove") return ExitCode("the service cannot be removed", Remove());
  std::fputs("Usage:\n\tjobsvc.exe -install to install\n\tjobsvc.exe -remove to uninstall\n", stdout);
  return 1;
}
