// Services as the registry knows them, and what is asked of running ones.
#include "platform/system/service.h"

#include <map>
#include <set>

#include "platform/system/error.h"
#include "platform/system/file.h"
#include "platform/system/named_mutex.h"
#include "platform/system/registry.h"
#include "platform/system/service_keeping.h"
#include "platform/system/service_launch.h"
#include "platform/system/service_socket.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace sys {
namespace {

// Every path into the registry below starts from this root, so a service is one key of the local
// machine, shared by all accounts.
constexpr RegRoot kRoot = RegRoot::kLocalMachine;
constexpr char16_t kServices[] = u"SYSTEM\\CurrentControlSet\\Services";
constexpr char16_t kDeleteFlag[] = u"DeleteFlag";
constexpr char16_t kExitCode[] = u"ExitCode";
constexpr DWORD kLastControl = 255;

std::u16string KeyOf(std::u16string_view name) {
  return std::u16string(kServices).append(1, u'\\').append(name);
}

// Whatever isn't ERROR_SERVICE_NOT_ACTIVE counts as running, a time-out or a refused connection
// included. So a key is deleted only when the service is known to be gone.
bool IsRunning(std::u16string_view name) {
  return AskService(name, kAskStatus).error != ERROR_SERVICE_NOT_ACTIVE;
}

// The name is folded so that every spelling of it leads to the same mutex.
std::u16string BreakOf(std::u16string_view name) {
  return u"Break of " + text::FoldCase(name);
}

bool IsMarked(const RegKey& service) {
  return service.Number(kDeleteFlag).value_or(0) != 0;
}

// Opens the key without asking the service or removing anything, unlike OpenService.
DWORD OpenRegistered(std::u16string_view name, RegKey* service) {
  const DWORD error = service->Open(kRoot, KeyOf(name));
  return error == ERROR_FILE_NOT_FOUND ? DWORD(ERROR_SERVICE_DOES_NOT_EXIST) : error;
}

// A service that was deleted while it ran goes here, once it has stopped.
DWORD OpenService(std::u16string_view name, RegKey* service) {
  // A backslash would lead to a key further down, and an empty name to no service's own key, and
  // this path may end in DeleteRegTree.
  if (name.empty() || name.find(u'\\') != name.npos) return ERROR_INVALID_PARAMETER;
  DWORD error = OpenRegistered(name, service);
  // The mark is read first, so that an ordinary service costs no round trip through its socket.
  // One that is marked but still runs is opened with success: it can still be queried and told to
  // stop.
  if (error != ERROR_SUCCESS || !IsMarked(*service) || IsRunning(name)) return error;
  NamedMutex removal(u"Removal of services");
  const std::lock_guard hold(removal);
  // By now another process may have removed it, and registered a new one of the same name.
  error = OpenRegistered(name, service);
  // The look before the mutex proves nothing any more. Without a mark this is a newly registered
  // service, and the caller gets its open key.
  if (error != ERROR_SUCCESS || !IsMarked(*service)) return error;
  DeleteRegTree(kRoot, KeyOf(name));
  return ERROR_SERVICE_DOES_NOT_EXIST;
}

// For callers that change, create, start or delete: a service on its way out is refused, while
// OpenService would still hand it over.
DWORD OpenUnmarked(std::u16string_view name, RegKey* service) {
  const DWORD error = OpenService(name, service);
  return error == ERROR_SUCCESS && IsMarked(*service) ? DWORD(ERROR_SERVICE_MARKED_FOR_DELETE) : error;
}

// Each text of a list ends with a zero, and so does the list.
std::vector<std::u16string> ReadList(const RegKey& key, std::u16string_view name) {
  DWORD type = REG_NONE, size = 0;
  // The first query gets only type and size. A missing value, or one of another type, reads as an
  // empty list.
  if (key.Query(name, &type, nullptr, &size) != ERROR_SUCCESS || type != REG_MULTI_SZ) return {};
  std::u16string data(size / sizeof(char16_t), u'\0');
  if (key.Query(name, &type, data.data(), &size) != ERROR_SUCCESS) return {};
  std::vector<std::u16string> list;
  // From a\0bc\0\0 this takes "a", then "bc", and stops at the zero in front. A text without
  // closing zeros ends the loop by leaving nothing.
  for (std::u16string_view rest = data; !rest.empty() && rest.front() != u'\0';) {
    list.emplace_back(rest.substr(0, rest.find(u'\0')));
    // The 1 is for the zero behind the text. When the last text has none, min keeps the count
    // within what is left, as remove_prefix requires.
    rest.remove_prefix(std::min(list.back().size() + 1, rest.size()));
  }
  return list;
}

// What is empty is left out.
DWORD WriteValue(const RegKey& key, std::u16string_view name, DWORD type, std::u16string_view text) {
  if (!text.empty()) return key.Set(name, type, text.data(), DWORD(text.size() * sizeof(char16_t)));
  // Deleting lets a change clear a value that was set earlier. One that was never there is no
  // error.
  const DWORD error = key.DeleteValue(name);
  return error == ERROR_FILE_NOT_FOUND ? DWORD(ERROR_SUCCESS) : error;
}

// Stops at the first value that fails and returns its error. Values written before it stay, so
// undoing them is up to the caller, as CreateService does by deleting the key.
DWORD Write(const RegKey& service, const ServiceConfig& config) {
  std::u16string needed;
  // "a" and "bc" become a\0bc\0, the form that ReadList takes apart.
  for (const std::u16string& name : config.depends_on) needed.append(name).append(1, u'\0');
  DWORD error = service.SetNumber(u"Start", config.start_type);
  if (error == ERROR_SUCCESS) error = WriteValue(service, u"ImagePath", REG_SZ, text::FromUtf8(config.program));
  if (error == ERROR_SUCCESS) error = WriteValue(service, u"DisplayName", REG_SZ, config.display_name);
  if (error == ERROR_SUCCESS) error = WriteValue(service, u"ObjectName", REG_SZ, config.account);
  if (error == ERROR_SUCCESS) error = WriteValue(service, u"DependOnService", REG_MULTI_SZ, needed);
  if (error == ERROR_SUCCESS) error = WriteValue(service, u"Description", REG_SZ, config.description);
  return error;
}

using Names = std::set<std::u16string, text::LessNoCase>;

// Goes depth first and adds a service only after its own dependents. If b needs a and c needs b,
// the call for a finds b, descends to c, and gives c, b: an order in which they can be stopped.
void AddDependents(const std::u16string& name, Names* seen, std::vector<std::u16string>* found) {
  RegKey services;
  std::u16string other;
  if (services.Open(kRoot, kServices) != ERROR_SUCCESS) return;
  for (DWORD i = 0; services.EnumKey(i, &other) == ERROR_SUCCESS; ++i) {
    RegKey service;
    // A key that vanished since it was listed is passed over.
    if (service.Open(kRoot, KeyOf(other)) != ERROR_SUCCESS) continue;
    const std::vector<std::u16string> needed = ReadList(service, u"DependOnService");
    const bool depends =
        std::any_of(needed.begin(), needed.end(), [&](const auto& n) { return text::EqualNoCase(n, name); });
    // The insertion is also the test. It keeps a service that is reached in two ways from being
    // listed twice, and a circle of dependencies from recursing forever.
    if (!depends || !seen->insert(other).second) continue;
    AddDependents(other, seen, found);
    found->push_back(other);
  }
}

}  // namespace

DWORD CreateService(std::u16string_view name, const ServiceConfig& config) {
  RegKey service;
  // OpenService removes a marked service that has stopped, so its name can be used again right
  // here.
  DWORD error = OpenUnmarked(name, &service);
  if (error == ERROR_SUCCESS) return ERROR_SERVICE_EXISTS;
  if (error != ERROR_SERVICE_DOES_NOT_EXIST) return error;
  error = service.Create(kRoot, KeyOf(name));
  if (error != ERROR_SUCCESS) return error;
  error = Write(service, config);
  // Otherwise a half-written key would count as a registered service.
  if (error != ERROR_SUCCESS) DeleteRegTree(kRoot, KeyOf(name));
  return error;
}

DWORD DeleteService(std::u16string_view name) {
  RegKey service;
  const DWORD error = OpenUnmarked(name, &service);
  if (error != ERROR_SUCCESS) return error;
  // The key of a running service has to stay, since its status and controls are still asked for by
  // way of it. The mark makes a later OpenService remove it.
  return IsRunning(name) ? service.SetNumber(kDeleteFlag, 1) : DeleteRegTree(kRoot, KeyOf(name));
}

// Fills every field, with a default where the value is missing, and leaves config alone on error.
// ServiceHost also calls it just for the removal that OpenService does.
DWORD QueryServiceConfig(std::u16string_view name, ServiceConfig* config) {
  RegKey service;
  const DWORD error = OpenService(name, &service);
  if (error != ERROR_SUCCESS) return error;
  config->display_name = service.Text(u"DisplayName").value_or(std::u16string(name));
  config->program = text::ToUtf8(service.Text(u"ImagePath").value_or(u""));
  config->start_type = service.Number(u"Start").value_or(SERVICE_DEMAND_START);
  config->account = service.Text(u"ObjectName").value_or(u"");
  config->depends_on = ReadList(service, u"DependOnService");
  config->description = service.Text(u"Description").value_or(u"");
  return ERROR_SUCCESS;
}

DWORD ChangeServiceConfig(std::u16string_view name, const ServiceConfig& config) {
  RegKey service;
  const DWORD error = OpenUnmarked(name, &service);
  return error == ERROR_SUCCESS ? Write(service, config) : error;
}

DWORD QueryServiceStatus(std::u16string_view name, ServiceStatus* status) {
  RegKey service;
  const DWORD error = OpenService(name, &service);
  if (error != ERROR_SUCCESS) return error;
  const ServiceAnswer answer = AskService(name, kAskStatus);
  *status = answer.status;
  // The process is gone, so its exit code comes from the registry, where KeepExitCode put it.
  if (status->state == SERVICE_STOPPED) status->exit_code = service.Number(kExitCode).value_or(0);
  // Not running is a valid status here and no failure.
  return answer.error == ERROR_SERVICE_NOT_ACTIVE ? DWORD(ERROR_SUCCESS) : answer.error;
}

DWORD StartService(std::u16string_view name) {
  RegKey service;
  const DWORD error = OpenUnmarked(name, &service);
  if (error != ERROR_SUCCESS) return error;
  // A missing start type doesn't equal SERVICE_DISABLED, so such a service can be started on
  // demand.
  if (service.Number(u"Start") == SERVICE_DISABLED) return ERROR_SERVICE_DISABLED;
  // Two callers may both get past this. The instance file in ServiceHost then lets only one of the
  // programs run.
  if (IsRunning(name)) return ERROR_SERVICE_ALREADY_RUNNING;
  return LaunchService(text::ToUtf8(service.Text(u"ImagePath").value_or(u"")));
}

DWORD ControlService(std::u16string_view name, DWORD control) {
  // kAskStatus is a question and no control; QueryServiceStatus is the way to ask it.
  if (control == kAskStatus || control > kLastControl) return ERROR_INVALID_PARAMETER;
  RegKey service;
  // Not OpenUnmarked, because a service marked for deletion must still take the stop that it waits
  // for.
  const DWORD error = OpenService(name, &service);
  return error == ERROR_SUCCESS ? AskService(name, control).error : error;
}

std::vector<std::u16string> DependentServices(std::u16string_view name) {
  // The service itself counts as seen, so a circle can't put it among its own dependents.
  Names seen = {std::u16string(name)};
  std::vector<std::u16string> found;
  AddDependents(std::u16string(name), &seen, &found);
  return found;
}

std::vector<std::u16string> AutomaticServices() {
  // Whatever needs a service also needs all that this one needs, so those have more dependents.
  std::multimap<size_t, std::u16string, std::greater<>> by_dependents;
  RegKey services;
  services.Open(kRoot, kServices);
  std::u16string name;
  for (DWORD i = 0; services.EnumKey(i, &name) == ERROR_SUCCESS; ++i) {
    RegKey service;
    // OpenService could delete a key in the middle of the listing and shift the indexes that
    // follow.
    if (OpenRegistered(name, &service) != ERROR_SUCCESS || service.Number(u"Start") != SERVICE_AUTO_START) continue;
    // If b needs a and c needs b, the counts are a 2, b 1, c 0, and the descending order starts a
    // first.
    by_dependents.emplace(DependentServices(name).size(), name);
  }
  std::vector<std::u16string> names;
  for (const auto& entry : by_dependents) names.push_back(entry.second);
  return names;
}

// The second look keeps one that somebody starts just now from counting.
bool HasServiceDied(std::u16string_view name) {
  // A running service has a duty file, which a stop control or an end without fault deletes. One
  // left behind without a process means that it died.
  return !IsRunning(name) && FileExists(DutyFilePath(name)) && !IsRunning(name);
}

ServiceBreak::ServiceBreak(std::u16string_view name) : held_(BreakOf(name)) {
  // The mutex comes before the file: a file whose mutex is free means that the break is over, so
  // the other order would let the break look over before it began.
  held_.Lock();
  File().Open(BreakFilePath(name), {.disposition = Disposition::kOpenAlways, .mode = kGroupFile});
}

bool IsServiceBreakOver(std::u16string_view name) {
  // The file outlives the holder and goes when the service starts again. The mutex is tried
  // without waiting, and getting it shows that nobody holds the break any more.
  return FileExists(BreakFilePath(name)) && !IsRunning(name) && NamedMutex(BreakOf(name)).Lock(0);
}

void KeepExitCode(std::u16string_view name, DWORD exit_code) {
  RegKey service;
  // OpenService would ask a marked service through its socket, but Stop calls this while it holds
  // the lock that the answer needs.
  if (OpenRegistered(name, &service) != ERROR_SUCCESS) return;
  // A missing number reads as 0, so an end with 0 writes nothing unless an earlier code has to be
  // replaced.
  if (service.Number(kExitCode).value_or(0) != exit_code) service.SetNumber(kExitCode, exit_code);
}

}  // namespace sys
