#include "console/common/host_check.h"

#include "platform/ado/ado.h"
#include "platform/com/described.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/system/threads.h"
#include "platform/text/convert.h"
#include "platform/ui/host.h"
#include "platform/ui/loop.h"

namespace console {
namespace {

enum Message { kTimedOut = 543, kPassed = 544, kFailed = 545, kNoSettings = 20507 };

constexpr DWORD kPatience = 15000;

struct HostCheckRequest {
  hostcheck::Kind kind;
  sys::Event cancel{true};
  HostCheckOutcome outcome = HostCheckOutcome::kNoSettings;
  std::u16string findings = ui::Text(kNoSettings);
};

void HostCheckThread(HostCheckRequest& request) {
  const com::Ptr<_Connection> connection = ado::NewConnection();
  try {
    const std::string path = sys::JoinPath(sys::InstallationFolder(), sys::kConfigDatabase);
    connection->Open(u"Data Source=" + ado::ConnectionValue(text::FromUtf8(path)));
  } catch (const _com_error& error) {
    request.findings = com::ReasonOf(error);
    return;
  }
  const int handle = HOSTCHKInit(connection.get());
  if (handle < 0) return;
  const int result = HOSTCHKCheck(request.kind, handle, &request.cancel, &request.findings);
  HOSTCHKUninit(handle);
  request.outcome = result == hostcheck::kPassed ? HostCheckOutcome::kPassed : HostCheckOutcome::kFailed;
}

HostCheckOutcome Run(HostCheckRequest& request) {
  std::optional<sys::Thread> worker;
  try {
    worker.emplace([&] { HostCheckThread(request); });
  } catch (const std::system_error& error) {
    request.findings = text::FromUtf8(error.what());
    return HostCheckOutcome::kNoThread;
  }
  if (ui::Loop::Wait(*worker, kPatience)) {
    worker->Join();
    return request.outcome;
  }
  request.cancel.Set();
  ui::Loop::Wait(*worker);
  return HostCheckOutcome::kTimedOut;
}

}  // namespace

HostCheckOutcome RunHostCheck(hostcheck::Kind kind, ui::Control& button) {
  button.Enable(false);
  HostCheckRequest request = {.kind = kind};
  const HostCheckOutcome outcome = Run(request);
  button.Enable();
  button.Focus();
  switch (outcome) {
    case HostCheckOutcome::kPassed:
      ui::Inform(kPassed);
      break;
    case HostCheckOutcome::kTimedOut:
      ui::Warn(kTimedOut);
      break;
    default:
      ui::Warn(kFailed, request.findings);
  }
  return outcome;
}

}  // namespace console
