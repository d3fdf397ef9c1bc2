// folderscan: the training task for the folders that lie in the installation.
#include "platform/system/machine.h"
#include "tasks/folderscan/folder_processor.h"
#include "tasks/process_now.h"
#include "tasks/training/plug_in.h"

namespace folderscan {
namespace {

constexpr training::Road kRoad = {
    .log_name = "FolderScan",
    .select_pf = 1,
    .event = training::kStoreTaskEvent,
    .settings_query = u"select * from pf_config",
    .no_settings_line = "RefreshContext: no settings available in configuration, using defaults[%ld][%ld]",
    .tokengen_failure_line = "Init: failed to initialize bayesian preprocessor[0x%X]",
    .logs_flush_borders = true,
};

constexpr DWORD kFileUrls = 1;
// Logged as 0x8007054B.
constexpr HRESULT kNoSuchDomain = HRESULT_FROM_WIN32(1355);

class StoreTask final : public training::CPFCommands {
 public:
  explicit StoreTask(training::HostSettings host) : CPFCommands(kRoad, std::move(host)) {}

 private:
  // The URLs must be found before the first pass, as each folder processor only refers to urls_.
  // If no domain can be found, the exception leaves before the event is created.
  void InitRoad() override {
    urls_ = FindStore();
    CreateProcessNowEvent();
  }

  void TakeSettings(bool) override { PollRefreshContext(true); }

  // Each pass gets a new processor, which borrows the task's log, MIME library and URLs and must
  // not outlive the call.
  HRESULT ProcessInternal(sys::Event& stop) override {
    CFolderProcessor folders(log_, mime_, urls_, stop);
    RunCommands(folders, stop);
    return S_OK;
  }

  StoreUrls FindStore() const {
    sys::RegKey key;
    key.Open(sys::RegRoot::kLocalMachine, host_.plugin_key);
    const std::optional<DWORD> url_type = key.Number(u"UrlType");
    if (url_type) log_.Info("Init: UrlType[%ld]", *url_type);
    const std::string machine = sys::HostName(), full_name = sys::FullyQualifiedName();
    log_.Info("Init: machine name[%s]", machine);
    log_.Info("Init: fqdn name[%s]", full_name);
    if (url_type != kFileUrls) return {"http://" + full_name + "/public", "http://" + machine + "/public"};

    std::string domain = text::ToUtf8(key.Text(u"SMTPDomain").value_or(u""));
    // The configured domain comes first; the machine's own name is consulted only when there is
    // none.
    if (domain.empty()) domain = DirectoryDomain(full_name);
    log_.Info("Init: SMTP domain[%s]", domain);
    // No fallback is given here, so CreateFolder tries only this base.
    return {"file://./backofficestorage/" + domain + "/public folders"};
  }

  // Takes what follows the first dot: mail1.corp.example.com gives corp.example.com. A name
  // without a dot throws, which ends the setup.
  std::string DirectoryDomain(const std::string& full_name) const {
    log_.Info("Init: retrieving AD domain...");
    if (const size_t dot = full_name.find('.'); dot != full_name.npos) return full_name.substr(dot + 1);
    log_.Error("Init: failed to get AD domain[0x%X]", kNoSuchDomain);
    throw _com_error(kNoSuchDomain);
  }

  StoreUrls urls_;
};

}  // namespace
}  // namespace folderscan

LONG ProcessInit(void** task, const char16_t* registry_root, const char16_t* application_folder,
                 const char16_t* plugin_key) {
  return training::InitTask<folderscan::StoreTask>(task, registry_root, application_folder, plugin_key);
}

// Needs the task that ProcessInit has set up through its own `task` argument.
LONG ProcessMain(sys::Event* stop, void** task) {
  return training::RunTask(stop, task);
}
