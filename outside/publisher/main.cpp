// publisher: the web server through which a master takes its slaves' archives and hands out the merged one. It idles on
// a server that is no master.
#include <csignal>

#include "outside/publisher/listener.h"
#include "outside/publisher/publisher.h"
#include "outside/publisher/web_server.h"
#include "platform/system/product_key.h"
#include "platform/system/registry.h"
#include "platform/system/service.h"
#include "platform/system/wait.h"

namespace publisher {
namespace {

constexpr DWORD kUsualLargestUpload = 1 << 30;

struct Requests {
  sys::Event stop{true};
  sys::Event restart{false};
};

DWORD Idle(sys::ServiceHost& host, Requests& requests) {
  host.Report({.state = SERVICE_RUNNING});
  if (sys::WaitForAny({&requests.stop, &requests.restart}) == 0u) host.Report({.state = SERVICE_STOP_PENDING});
  return ERROR_SUCCESS;
}

DWORD Serve(sys::ServiceHost& host, Requests& requests) {
  sys::RegKey key;
  key.Open(sys::RegRoot::kLocalMachine, sys::ProductKey() + u"\\" + kKey);
  const auto setting = [&](const char16_t* name) { return key.Text(name).value_or(u""); };
  const std::string address = text::ToUtf8(setting(kListen));
  if (address.empty()) return Idle(host, requests);

  const logging::ComponentLog log("publisher");
  log.SetLevel(3);
  const auto refuse = [&](DWORD error, std::u16string_view reason) {
    log.Error("The web server does not listen on %s: %S", address, reason);
    return error;
  };
  if (setting(kUser).empty() || setting(kPasswordHash).empty()) {
    return refuse(kBadConfiguration, u"it has no account; User or PasswordHash is empty.");
  }
  if (!setting(kFolder).starts_with('/')) return refuse(kBadConfiguration, u"Folder is no full path.");
  const int listener = Listen(address);
  if (const DWORD error = sys::LastError(); listener < 0) {
    return refuse(error, error == kBadConfiguration ? u"this is not ADDRESS:PORT." : sys::ErrorText(error));
  }

  Account account(setting(kUser), setting(kPasswordHash));
  const Shelf shelf(text::ToUtf8(setting(kFolder)), key.Number(kLargestUpload).value_or(kUsualLargestUpload));
  const WebServer server(listener, account, shelf, log);
  if (!server.is_running()) return refuse(ERROR_GEN_FAILURE, u"its threads cannot be started.");
  log.Info("The web server listens on %s", address);
  return Idle(host, requests);
}

}  // namespace
}  // namespace publisher

int main() {
  signal(SIGXFSZ, SIG_IGN);  // an upload beyond the limit for files meets a full disk
  publisher::Requests requests;
  sys::ServiceHost host(publisher::kService, [&](DWORD control) {
    if (control == SERVICE_CONTROL_STOP) requests.stop.Set();
    if (control != publisher::kControlRestart) return;
    host.Report({.state = SERVICE_START_PENDING});
    requests.restart.Set();
  });
  if (!host.is_valid()) return int(sys::LastError());
  DWORD error = ERROR_SUCCESS;
  while (error == ERROR_SUCCESS && !sys::WaitFor(requests.stop, 0)) error = publisher::Serve(host, requests);
  host.Report({.state = SERVICE_STOPPED, .exit_code = error});
  return error == ERROR_SUCCESS ? 0 : 1;
}
