#include "common/util/services.h"

#include "platform/system/clock.h"
#include "platform/system/error.h"
#include "platform/system/registry.h"

namespace util {
namespace {

constexpr DWORD kUnexpected = 0x80040205;

// Runs an operation on a service and leaves its outcome as the last error.
template <class Operation>
int Run(bool open, const TextArg& name, Operation operation) {
  DWORD error = ERROR_SUCCESS;
  try {
    if (!open)
      error = ERROR_INVALID_HANDLE;
    else if (name.empty())
      error = ERROR_INVALID_PARAMETER;
    else
      error = operation(name.Wide());
  } catch (const std::bad_alloc&) {
    error = ERROR_OUTOFMEMORY;
  } catch (...) {
    error = kUnexpected;
  }
  sys::SetLastError(error);
  return error == ERROR_SUCCESS;
}

template <class Read>
DWORD ReadConfig(const std::u16string& name, Read read) {
  sys::ServiceConfig config;
  const DWORD error = sys::QueryServiceConfig(name, &config);
  if (error == ERROR_SUCCESS) read(config);
  return error;
}

template <class Change>
DWORD ChangeConfig(const std::u16string& name, Change change) {
  sys::ServiceConfig config;
  const DWORD error = sys::QueryServiceConfig(name, &config);
  if (error != ERROR_SUCCESS) return error;
  change(config);
  return sys::ChangeServiceConfig(name, config);
}

// Polls for a state. One that ended in another state, when such is given, will not get there any more.
DWORD WaitFor(const std::u16string& name, DWORD state, DWORD ended, DWORD milliseconds, DWORD step) {
  const DWORD start = sys::TickCount();
  for (;;) {
    sys::ServiceStatus status;
    const DWORD error = sys::QueryServiceStatus(name, &status);
    if (error != ERROR_SUCCESS || status.state == state) return error;
    if (status.state == ended) return ERROR_SERVICE_NOT_ACTIVE;
    if (milliseconds != sys::kInfinite && sys::TickCount() - start >= milliseconds) return ERROR_TIMEOUT;
    sys::Sleep(step);
  }
}

DWORD Start(const std::u16string& name, bool wait, DWORD milliseconds) {
  const DWORD error = sys::StartService(name);
  if (error != ERROR_SUCCESS || !wait) return error;
  return WaitFor(name, SERVICE_RUNNING, SERVICE_STOPPED, milliseconds, 100);
}

DWORD Stop(const std::u16string& name, bool wait, DWORD milliseconds) {
  const DWORD error = sys::ControlService(name, SERVICE_CONTROL_STOP);
  if (error != ERROR_SUCCESS || !wait) return error;
  return WaitFor(name, SERVICE_STOPPED, 0, milliseconds, 100);
}

// Starts or stops a service that is in the other state.
DWORD StartWhenStopped(const std::u16string& name) {
  sys::ServiceStatus status;
  const DWORD error = sys::QueryServiceStatus(name, &status);
  return error == ERROR_SUCCESS && status.state == SERVICE_STOPPED ? Start(name, true, sys::kInfinite) : error;
}
DWORD StopWhenRunning(const std::u16string& name) {
  sys::ServiceStatus status;
  const DWORD error = sys::QueryServiceStatus(name, &status);
  return error == ERROR_SUCCESS && status.state == SERVICE_RUNNING ? Stop(name, true, sys::kInfinite) : error;
}

DWORD FindDependents(const std::u16string& name, DWORD filter, CHlpDependents& found) {
  found.entries.clear();
  found.cursor = 0;
  sys::ServiceConfig config;
  const DWORD error = sys::QueryServiceConfig(name, &config);
  if (error != ERROR_SUCCESS) return error;
  for (const std::u16string& dependent : sys::DependentServices(name)) {
    CHlpDependents::Entry entry{dependent, {}, {}};
    if (sys::QueryServiceStatus(dependent, &entry.status) != ERROR_SUCCESS ||
        sys::QueryServiceConfig(dependent, &config) != ERROR_SUCCESS)
      continue;  // deleted meanwhile
    entry.display_name = config.display_name;
    const DWORD kind = entry.status.state == SERVICE_STOPPED ? kInactiveDependents : kActiveDependents;
    if (filter & kind) found.entries.push_back(std::move(entry));
  }
  return ERROR_SUCCESS;
}

DWORD StartAll(const std::u16string& name, const CHlpDependents& dependents) {
  DWORD error = StartWhenStopped(name);
  for (auto entry = dependents.entries.rbegin(); !error && entry != dependents.entries.rend(); ++entry)
    error = StartWhenStopped(entry->name);
  return error;
}

DWORD StopAll(const std::u16string& name, CHlpDependents& dependents) {
  DWORD error = FindDependents(name, kActiveDependents, dependents);
  for (size_t i = 0; !error && i < dependents.entries.size(); ++i) error = StopWhenRunning(dependents.entries[i].name);
  return error ? error : StopWhenRunning(name);
}

DWORD OpenServiceKey(const TextArg& name, sys::RegKey& key) {
  return key.Open(sys::RegRoot::kLocalMachine, u"SYSTEM\\CurrentControlSet\\Services\\" + name.Wide());
}

}  // namespace

int CHlpServiceManager::OpenW(std::u16string_view machine) {
  const DWORD error = sys::RegKey().Open(sys::RegRoot::kLocalMachine, u"", machine);
  open_ = error == ERROR_SUCCESS;
  sys::SetLastError(error);
  return open_;
}

int CHlpServiceManager::StartServiceW(std::u16string_view name, bool wait, DWORD milliseconds) {
  return Run(open_, name, [&](const std::u16string& service) { return Start(service, wait, milliseconds); });
}

int CHlpServiceManager::StopServiceW(std::u16string_view name, bool wait, DWORD milliseconds) {
  return Run(open_, name, [&](const std::u16string& service) { return Stop(service, wait, milliseconds); });
}

int CHlpServiceManager::QueryStateW(std::u16string_view name, DWORD& state) {
  return Run(open_, name, [&](const std::u16string& service) {
    sys::ServiceStatus status;
    const DWORD error = sys::QueryServiceStatus(service, &status);
    if (error == ERROR_SUCCESS) state = status.state;
    return error;
  });
}

int CHlpServiceManager::WaitForStateW(std::u16string_view name, DWORD state, DWORD milliseconds) {
  return Run(open_, name,
             [&](const std::u16string& service) { return WaitFor(service, state, 0, milliseconds, 1000); });
}

int CHlpServiceManager::GetDisplayName(const TextArg& name, TextOut text) {
  return Run(open_, name, [&](const std::u16string& service) {
    return ReadConfig(service, [&](const sys::ServiceConfig& config) { text.Set(config.display_name); });
  });
}

int CHlpServiceManager::GetStartTypeW(std::u16string_view name, DWORD& type) {
  return Run(open_, name, [&](const std::u16string& service) {
    return ReadConfig(service, [&](const sys::ServiceConfig& config) { type = config.start_type; });
  });
}

int CHlpServiceManager::GetAccount(const TextArg& name, TextOut account) {
  return Run(open_, name, [&](const std::u16string& service) {
    return ReadConfig(service, [&](const sys::ServiceConfig& config) { account.Set(config.account); });
  });
}

int CHlpServiceManager::SetDisplayNameW(std::u16string_view name, std::u16string_view text) {
  return Run(open_, name, [&](const std::u16string& service) {
    return ChangeConfig(service, [&](sys::ServiceConfig& config) { config.display_name = text; });
  });
}

int CHlpServiceManager::SetStartTypeW(std::u16string_view name, DWORD type) {
  return Run(open_, name, [&](const std::u16string& service) {
    return ChangeConfig(service, [&](sys::ServiceConfig& config) { config.start_type = type; });
  });
}

int CHlpServiceManager::SetAccountW(std::u16string_view name, std::u16string_view account) {
  return Run(open_, name, [&](const std::u16string& service) {
    return ChangeConfig(service, [&](sys::ServiceConfig& config) { config.account = account; });
  });
}

int CHlpServiceManager::IsMarkedForDeleteW(std::u16string_view name) {
  return Run(open_, name, [&](const std::u16string& service) -> DWORD {
    DWORD type = SERVICE_DISABLED;
    const DWORD error = ReadConfig(service, [&](const sys::ServiceConfig& config) { type = config.start_type; });
    if (error != ERROR_SUCCESS) return error;
    const bool marked = type == SERVICE_DISABLED && sys::StartService(service) == ERROR_SERVICE_MARKED_FOR_DELETE;
    return marked ? ERROR_SUCCESS : ERROR_SERVICE_DISABLED;
  });
}

int CHlpServiceManager::EnumDependents(const TextArg& name, DWORD filter, CHlpDependents& found, bool wide) {
  found.wide = wide;
  return Run(open_, name, [&](const std::u16string& service) { return FindDependents(service, filter, found); });
}

int CHlpServiceManager::TakeDependent(CHlpDependents& all, bool wide, int step, TextOut name) {
  DWORD error = ERROR_SUCCESS;
  if (all.wide != wide)
    error = ERROR_INVALID_HANDLE;
  else if (all.cursor >= all.entries.size())
    error = ERROR_NO_MORE_ITEMS;
  sys::SetLastError(error);
  if (error != ERROR_SUCCESS) return 0;
  name.Set(all.entries[all.cursor].name);
  all.cursor += step;
  return 1;
}

int CHlpServiceManager::StartWithDependentsW(std::u16string_view name) {
  return Run(open_, name, [](const std::u16string& service) {
    CHlpDependents dependents;
    const DWORD error = FindDependents(service, kInactiveDependents, dependents);
    return error ? error : StartAll(service, dependents);
  });
}

int CHlpServiceManager::StopWithDependents(const TextArg& name, CHlpDependents* stopped, bool wide) {
  return Run(open_, name, [&](const std::u16string& service) {
    CHlpDependents dependents;
    dependents.wide = wide;
    const DWORD error = StopAll(service, dependents);
    if (stopped) *stopped = std::move(dependents);
    return error;
  });
}

int CHlpServiceManager::RestartW(std::u16string_view name) {
  return Run(open_, name, [](const std::u16string& service) {
    CHlpDependents dependents;
    const DWORD error = StopAll(service, dependents);
    return error ? error : StartAll(service, dependents);
  });
}

int HlpGetServiceDescription(const TextArg& name, TextOut description) {
  sys::RegKey key;
  const DWORD error = OpenServiceKey(name, key);
  const std::optional<std::u16string> text = error ? std::nullopt : key.Text(u"Description");
  if (text) description.Set(*text);
  return text.has_value();
}

int HlpSetServiceDescription(const TextArg& name, const TextArg& description) {
  sys::RegKey key;
  const DWORD error = OpenServiceKey(name, key);
  return !error && key.SetText(u"Description", description.Wide()) == ERROR_SUCCESS;
}

}  // namespace util
