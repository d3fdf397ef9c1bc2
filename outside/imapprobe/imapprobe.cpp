#include "outside/imapprobe/imapprobe.h"

#include "platform/net/imap_client.h"
#include "platform/net/imap_namespaces.h"
#include "platform/system/error.h"
#include "platform/system/product_key.h"
#include "platform/system/registry.h"

namespace imapprobe {
namespace {

constexpr DWORD kUsualTimeout = 60;  // seconds

using Begin = std::function<void(int step)>;

sys::RegKey TaskKey(const std::u16string& product_folder) {
  const std::string folder = product_folder.empty() ? sys::InstallationFolder() : text::ToUtf8(product_folder);
  sys::RegKey key;
  key.Open(sys::RegRoot::kLocalMachine, sys::ProductKey(folder) + u"\\Tasks\\remotefolders");
  return key;
}

void CheckNamespaces(net::ImapClient& client, const Begin& begin) {
  begin(kAskingCapabilities);
  if (!client.HasCapability("NAMESPACE")) throw std::runtime_error("the server does not offer the NAMESPACE command");
  begin(kAskingNamespaces);
  const std::string answer = client.SendCommand("NAMESPACE");
  net::CNamespaceInfo namespaces;
  if (!namespaces.Parse(answer)) throw std::runtime_error("the server's namespaces cannot be read: " + answer);
  if (namespaces.shared.empty()) throw std::runtime_error("the server has no shared namespace");
}

void Probe(const net::ImapAccount& account, const sys::RegKey& task, sys::Event& cancel, const Begin& begin) {
  const DWORD timeout = task.Number(u"Timeout").value_or(0);
  net::ImapClient client({std::chrono::seconds(timeout ? timeout : kUsualTimeout), &cancel},
                         {.step = [&](net::ImapStep step) { begin(kResolving + int(step)); }});
  client.Connect(account);
  if (!task.Text(u"SharedNamespace")) CheckNamespaces(client, begin);
  begin(kListing);
  client.ListMailboxes("%");
  begin(kLoggingOut);
  client.Disconnect();
}

static_assert(kResolving + int(net::ImapStep::kLoggingIn) == kLoggingIn);

}  // namespace
}  // namespace imapprobe

int CImapProbe::StartTest(std::string_view server, std::string_view user, std::string_view password, int port,
                          bool use_ssl) {
  const net::ImapAccount account = {std::string(server), port, use_ssl, std::string(user), std::string(password)};
  last_error_.clear();
  OnStart(cookie_);
  try {
    imapprobe::Probe(account, imapprobe::TaskKey(product_folder_), cancel_, [&](int step) {
      if (sys::WaitFor(cancel_, 0)) throw std::runtime_error("stopped");
      OnStatus(cookie_, step, account.server.c_str(), account.user.c_str());
    });
  } catch (const std::exception& error) {
    last_error_ = error.what();
    return E_FAIL;
  }
  OnLastStep(cookie_);
  return 0;
}
