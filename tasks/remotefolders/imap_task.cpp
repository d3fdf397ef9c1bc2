// A pass of the IMAP task: it logs in, finds the shared namespace, and has the folders in it walked.
#include "tasks/remotefolders/imap_task.h"

#include "tasks/remotefolders/folder_processor.h"
#include "tasks/training/plug_in.h"

namespace remotefolders {
namespace {

constexpr training::Road kRoad = {
    .log_name = "RemoteFolders",
    .select_pf = 2,
    .event = training::kImapTaskEvent,
    .settings_query = u"select * from pf_config , imap_settings",
    .no_settings_line = "RefreshContext: no settings available in configuration, processing is disabled",
    .tokengen_failure_line = "Init: failed to init tokengen[0x%X]",
    .logs_flush_borders = false,
};

// After a stop, so that a mail that was trained is moved too.
constexpr std::chrono::seconds kTimeToFinish{2};

// The server has written it as a quoted string, and the client will do so again.
std::string Unescaped(std::string quoted) {
  // Erasing a backslash moves the character it escaped to `at`, and the increment then steps over
  // it. So an escaped backslash survives: a "b" with two backslashes behind it becomes a "b" with
  // one.
  for (size_t at = 0; (at = quoted.find('\\', at)) != quoted.npos; ++at) quoted.erase(at, 1);
  return quoted;
}

}  // namespace

ImapTask::ImapTask(training::HostSettings host) : CPFCommands(kRoad, std::move(host)) {}

// Logs in, finds the shared namespace and runs the command table over it. E_FAIL means that no
// folder was touched, and Process logs it and waits for the next pass.
HRESULT ImapTask::ProcessInternal(sys::Event& stop) {
  // Another server may have what the last one lacked.
  std::string server = text::Format("%s:%d", account_.server, account_.port);
  // What was learnt about a server holds as long as its name and port stay the same. A change of
  // user or password alone does not cause a new check.
  if (server != server_) is_critical_ = is_server_checked_ = false;
  server_ = std::move(server);
  CImapClient client(log_, {std::chrono::seconds(timeout_), &stop});
  log_.Info(account_.use_tls ? "ProcessInternal: using SSL mode, port[%d]"
                             : "ProcessInternal: using plaintext mode, port[%d]",
            account_.port);
  std::optional<net::ImapNamespace> shared;
  // If a step throws, Succeeds logs it and `shared` stays empty. The single test below therefore
  // covers a failed login as well as a server without a usable namespace.
  const auto connect = [&] {
    client.Connect(account_);
    if (!is_server_checked_) CheckServer(client);
    shared = FindSharedNamespace(client);
  };
  Succeeds(log_, connect, "ProcessInternal: failed to connect to server[%s], error[%d][%s]", account_.server);
  if (!shared) return E_FAIL;

  client.OutlastStop(kTimeToFinish);
  // The callback lets the folder walk log in again after a lost connection. It skips CheckServer
  // and the namespace search, since `shared` is already known, but has to ask for the time to
  // finish once more.
  CFolderProcessor folders(log_, mime_, client, *shared, stop, [&] {
    client.Connect(account_);
    client.OutlastStop(kTimeToFinish);
  });
  RunCommands(folders, stop);
  return S_OK;
}

// Once for each server. A connection that is lost meanwhile tells nothing about the server.
void ImapTask::CheckServer(CImapClient& client) {
  log_.Info("ProcessInternal: begin list ======================================");
  try {
    client.ListMailboxes("*");
  } catch (const net::ImapError&) {
    if (!client.is_connected()) throw;
  }
  log_.Info("ProcessInternal:  end list  ======================================");
  if (namespace_from_registry_) {
    log_.Info("ProcessInternal: not using NAMESPACE command, shared namespace[%s][%s] was specified in the registry...",
              namespace_from_registry_->prefix, namespace_from_registry_->delimiter);
  } else if (!client.HasCapability("NAMESPACE")) {
    log_.Error("ProcessInternal: NAMESPACE command is not supported");
    // The flag outlives the pass. It is cleared only when the server or port changes, or with a
    // new task object.
    is_critical_ = true;
  }
  is_server_checked_ = true;
}

// The critical flag is tested before the registry. A SharedNamespace that is added after the flag
// was set therefore has no effect until the task restarts or gets another server.
std::optional<net::ImapNamespace> ImapTask::FindSharedNamespace(CImapClient& client) {
  if (is_critical_) {
    log_.Alert("ProcessInternal: critical flag is set, processing is disabled");
    return std::nullopt;
  }
  if (namespace_from_registry_) {
    log_.Info("ProcessInternal: shared namespace[%s][%s] was specified in the registry...",
              namespace_from_registry_->prefix, namespace_from_registry_->delimiter);
    return namespace_from_registry_;
  }
  const std::string answer = client.SendCommand("NAMESPACE");
  log_.Info("ProcessInternal: NAMESPACE[%s]", answer);
  net::CNamespaceInfo namespaces;
  if (!namespaces.Parse(answer)) {
    log_.Error("ProcessInternal: failed to parse namespace information");
    return std::nullopt;
  }
  const std::optional<net::ImapNamespace> chosen = Choose(namespaces.shared);
  if (!chosen) return std::nullopt;
  // Only what the server sent is unescaped. A namespace from the registry was never quoted and is
  // returned above as it stands.
  return net::ImapNamespace{Unescaped(chosen->prefix), Unescaped(chosen->delimiter)};
}

// A single namespace is taken whatever the index says. Otherwise the index counts from zero and
// must be in range: with two namespaces, 1 picks the second, while 2 and -1 are refused. An empty
// list is refused with any index.
std::optional<net::ImapNamespace> ImapTask::Choose(const std::vector<net::ImapNamespace>& shared) const {
  if (shared.size() == 1) {
    log_.Info("ProcessInternal: shared namespace[%s], delimiter[%s]", shared[0].prefix, shared[0].delimiter);
    return shared[0];
  }
  if (namespace_index_ >= 0 && size_t(namespace_index_) < shared.size()) {
    const net::ImapNamespace& chosen = shared[namespace_index_];
    log_.Info("ProcessInternal: idx[%ld], shared namespace[%s], delimiter[%s]", namespace_index_, chosen.prefix,
              chosen.delimiter);
    return chosen;
  }
  log_.Alert(
      "ProcessInternal: no shared namespace available or more than one shared namespace is present, idx[%ld], "
      "disabling processing",
      namespace_index_);
  return std::nullopt;
}

}  // namespace remotefolders

LONG ProcessInit(void** task, const char16_t* registry_root, const char16_t* application_folder,
                 const char16_t* plugin_key) {
  return training::InitTask<remotefolders::ImapTask>(task, registry_root, application_folder, plugin_key);
}

LONG ProcessMain(sys::Event* stop, void** task) {
  return training::RunTask(stop, task);
}
