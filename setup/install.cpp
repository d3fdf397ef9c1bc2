// Makes an installation, or brings one up to date.
#include <pwd.h>
#include <spawn.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include "datalog/catalogue.h"
#include "modules/scorvane/shared/update_context.h"
#include "outside/relayproxy/relayproxy.h"
#include "outside/svcctl/svcctl.h"
#include "platform/com/error.h"
#include "platform/smtp/public_store.h"
#include "platform/smtp/service.h"
#include "platform/system/error.h"
#include "platform/system/file.h"
#include "platform/system/guid.h"
#include "platform/system/ini_file.h"
#include "platform/system/installation.h"
#include "platform/system/layout.h"
#include "platform/system/loader.h"
#include "platform/system/path.h"
#include "platform/system/registry.h"
#include "platform/system/service.h"
#include "platform/system/settings_check.h"
#include "platform/text/convert.h"
#include "reports/reports.h"
#include "setup/setup.h"
#include "setup/sink_bindings.h"

namespace setup {
namespace {

constexpr char kProductKey[] = "SOFTWARE\\Orvel\\QL15";
constexpr DWORD kBuild = 1;  // each release raises it: patches are announced for builds up to a number

void Check(bool done, const std::string& what) {
  if (!done) throw std::runtime_error(what + ": " + text::ToUtf8(sys::ErrorText(sys::LastError())));
}

void CheckRegistry(DWORD error) {
  if (error != ERROR_SUCCESS) throw std::runtime_error("The registry: " + text::ToUtf8(sys::ErrorText(error)));
}

// What cannot be read would be taken for missing, and written anew.
void RequireUsable(const std::string& fault) {
  if (!fault.empty()) throw std::runtime_error(fault);
}

void MakeFolder(const std::string& path) {
  Check(sys::FolderExists(path) || sys::MakeFolder(path), path);
}

// Mail may be waiting for this, so nothing is flushed that is there already.
void PutFile(const std::string& path, std::string_view text) {
  Check(sys::ReadWholeFile(path) == text || sys::ReplaceFile(path, text, sys::kGroupFile), path);
}

void NameProductKey(const std::string& folder) {
  const std::string file = sys::JoinPath(folder, sys::kRegistryKeyFile);
  if (sys::ReadIniValue(file, "registrykey", "usekey")) return;
  Check(sys::WriteIniValue(file, "registrykey", "usekey", kProductKey), file);
}

// What update servers are told: the build is that of the program, and the id stays for good.
void Identify() {
  sys::RegKey product;
  CheckRegistry(product.Create(sys::RegRoot::kLocalMachine, text::FromUtf8(kProductKey)));
  CheckRegistry(product.SetNumber(u"Build", kBuild));
  CheckRegistry(product.SetText(u"Programs", text::FromUtf8(sys::ProgramFolder())));  // for a later move
  if (!product.Text(u"ID")) CheckRegistry(product.SetText(u"ID", sys::GuidText(sys::NewGuid())));
}

// What the administrator changed and what came with an update stays. The copy in the folder of updates is the file as
// it was brought: that tells a change. Once rules were fetched, a file beside them names their versions.
void AddRules(const std::string& seed_path, std::string_view rules) {
  const std::string parent = sys::FolderOf(seed_path);
  const std::string in_use = sys::JoinPath(parent, "core"), updates = sys::JoinPath(parent, "updates");
  for (const std::string& folder : {parent, in_use, updates}) MakeFolder(folder);
  const auto file_in = [&](const std::string& folder) { return sys::JoinPath(folder, sys::FileNameOf(seed_path)); };
  const bool is_ours = !sys::FileExists(sys::JoinPath(updates, scorvane::kUpdateContextFile)) &&
                       sys::ReadWholeFile(file_in(in_use)) == sys::ReadWholeFile(file_in(updates));
  for (const std::string& path : {file_in(in_use), file_in(updates)}) {
    if (is_ours || !sys::FileExists(path)) PutFile(path, rules);
  }
}

// It appears in its place when it is complete.
void AddEmptyCache(const std::string& path) {
  if (sys::FileExists(path)) return;
  const std::string beside = path + ".new";
  sys::DeleteFile(beside);
  try {
    datalog::CreateCacheTemplate(beside);
  } catch (const _com_error& error) {
    throw std::runtime_error(path + ": " + text::ToUtf8(error.Description()));
  }
  Check(sys::MoveFile(beside, path, false), path);
}

// The data log's two caches, and their template. A cache that goes missing later is the data log's to restore: it warns
// of the loss, and clears away what the old one left.
void AddCaches(const std::string& folder) {
  const std::string pattern = sys::JoinPath(folder, "tmp.chc");
  if (sys::FileExists(pattern)) return;
  for (const char* name : {"cache1.chc", "cache2.chc"}) AddEmptyCache(sys::JoinPath(folder, name));
  AddEmptyCache(pattern);
}

void AddPublicStore() {
  try {
    smtp::MakePublicStore();
  } catch (const _com_error& error) {
    throw std::runtime_error("The public folders: " + text::ToUtf8(error.Description()));
  }
}

void AddStylesheet(const std::string& folder, const Seed& seed) {
  const std::string templates = sys::JoinPath(folder, reports::kTemplatesFolder);
  MakeFolder(sys::FolderOf(templates));
  MakeFolder(templates);
  PutFile(sys::JoinPath(templates, sys::FileNameOf(seed.file)), seed.text);
}

// Classes are registered by the libraries that have them.
void RegisterClasses(const std::string& folder) {
  const auto libraries = sys::FindFiles(folder, "*.so");
  Check(libraries.has_value(), folder);
  for (const sys::FoundFile& library : *libraries) {
    std::string error;
    const sys::Module module = sys::Module::Load(sys::JoinPath(folder, library.name), &error);
    if (!module.is_loaded()) throw std::runtime_error(error);
    auto* const register_classes = module.Find<HRESULT()>("DllRegisterServer");
    const HRESULT result = register_classes ? register_classes() : S_OK;
    if (SUCCEEDED(result)) continue;
    throw std::runtime_error(module.path() + " cannot register its classes: " + text::ToUtf8(sys::ErrorText(result)));
  }
}

// So are those of programs. A later registration, such as one as a service, stays.
void RegisterPrograms(const std::string& folder) {
  for (const std::string name : {"scanhost"}) {
    std::string path = sys::JoinPath(folder, name), option = "-RegServer";
    sys::RegKey registered;
    const std::u16string key = u"AppID\\" + text::FromUtf8(name) + u".EXE";
    if (!sys::FileExists(path) || registered.Open(sys::RegRoot::kClassesRoot, key) == ERROR_SUCCESS) continue;
    char* const arguments[] = {path.data(), option.data(), nullptr};
    pid_t process;
    int status = posix_spawn(&process, path.c_str(), nullptr, nullptr, arguments, environ);
    if (status == 0) waitpid(process, &status, 0);
    if (status != 0) throw std::runtime_error(path + " cannot register its classes");
  }
}

bool IsMailServerRunning() {
  sys::ServiceStatus status;
  return sys::QueryServiceStatus(kMailService, &status) == ERROR_SUCCESS && status.state == SERVICE_RUNNING;
}

// The unit has the name of the account that has the data.
std::string HowToRestart() {
  struct stat data = {};
  const passwd* const owner = stat(sys::InstallationFolder().c_str(), &data) == 0 ? getpwuid(data.st_uid) : nullptr;
  const std::string unit = owner ? owner->pw_name : "";
  const bool is_there = sys::FileExists("/etc/systemd/system/" + unit + ".service");
  return is_there ? "type: sudo systemctl restart " + unit : "end ./quillon serve and start it again";
}

}  // namespace

std::string ReplaceAll(std::string_view text, std::string_view from, std::string_view to) {
  std::string replaced;
  for (size_t at; (at = text.find(from)) != text.npos; text.remove_prefix(at + from.size())) {
    replaced.append(text.substr(0, at)).append(to);
  }
  return replaced.append(text);
}

void Install(const std::string& named_folder, std::span<const Seed> seeds) {
  MakeFolder(named_folder);
  sys::SetInstallationFolder(named_folder);
  const std::string folder = sys::InstallationFolder();
  for (const std::string& part : {sys::LogFolder(), sys::TempFolder(), sys::RunFolder()}) MakeFolder(part);
  for (const char* part : {"Data", "Data/transfer", "Data/published", "listsvc", "listsvc/Incoming"})
    MakeFolder(sys::JoinPath(folder, part));
  AddPublicStore();
  NameProductKey(folder);
  if (sys::FileSize(sys::JoinPath(folder, sys::kRegistryFile)).value_or(0) > 0) {
    RequireUsable(sys::FindUnusableRegistry());
  }
  Relocate(text::FromUtf8(kProductKey));

  std::map<std::string_view, std::vector<Seed>> databases;
  for (const Seed& seed : seeds) {
    const size_t separator = seed.file.rfind('/');
    if (seed.file.ends_with(".sql")) databases[seed.file.substr(0, separator)].push_back(seed);
  }
  for (const auto& [name, files] : databases) AddTables(sys::JoinPath(folder, name), files, folder);

  for (const Seed& seed : seeds) {
    const std::string path = sys::JoinPath(folder, seed.file);
    if (seed.file.ends_with(".strings")) PutFile(path, seed.text);
    if (seed.file.ends_with(".rules")) AddRules(path, seed.text);
    if (seed.file.ends_with(".xml") && !sys::FileExists(path)) PutFile(path, seed.text);
    if (seed.file.ends_with(".xsl")) AddStylesheet(folder, seed);
  }
  AddCaches(sys::JoinPath(folder, "Data"));

  const DWORD result = sys::ChangeRegistryAtOnce([&] {
    for (const Seed& seed : seeds) {
      if (seed.file.ends_with(".registry")) AddRegistryValues(seed, folder);
    }
    Identify();
    RegisterClasses(sys::ProgramFolder());
    BindSinks(text::FromUtf8(kProductKey));
  });
  CheckRegistry(result);
  RegisterPrograms(sys::ProgramFolder());
}

void Refresh() {
  RequireUsable(sys::FindUnusableSettings());
  const HRESULT result = CTriggerRefresh().triggerGlobalRefresh();
  if (FAILED(result)) throw std::runtime_error("The refresh failed: " + text::ToUtf8(sys::ErrorText(result)));
}

std::vector<std::string> ChangeSettings(const Seed& settings) {
  RequireUsable(sys::FindUnusableSettings());
  Relocate(text::FromUtf8(kProductKey));
  const std::u16string mail_key = text::FromUtf8(kProductKey) + u"\\Smtp";
  const smtp::ServiceSettings before = smtp::ReadServiceSettings(mail_key);
  bool concerns_mail_server = false;
  std::vector<std::string> warnings;
  CheckRegistry(sys::ChangeRegistryAtOnce([&] {
    warnings = AddRegistryValues(settings, sys::InstallationFolder(), Existing::kReplace);
    const smtp::ServiceSettings after = smtp::ReadServiceSettings(mail_key);
    concerns_mail_server = after != before;
    if (concerns_mail_server) smtp::RequireUsable(after);
    BindSinks(text::FromUtf8(kProductKey));
  }));
  if (concerns_mail_server && IsMailServerRunning()) {
    warnings.push_back("the mail server goes on with its old settings until you " + HowToRestart());
  }
  return warnings;
}

}  // namespace setup
