#include "platform/com/remote/activation.h"

#include <signal.h>
#include <sys/socket.h>
#include <unistd.h>

#include <map>

#include "platform/com/ending_servers.h"
#include "platform/com/local_server.h"
#include "platform/com/own_servers.h"
#include "platform/com/remote/host_process.h"
#include "platform/system/clock.h"
#include "platform/system/listener_signal.h"
#include "platform/system/named_mutex.h"
#include "platform/system/registry.h"
#include "platform/system/run_file.h"
#include "platform/system/service.h"
#include "platform/system/service_launch.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

namespace com {
namespace {

// The process may end just then, or take no more clients, and the next one has to start.
constexpr int kMostAttempts = 3;

constexpr DWORD kServiceStartMilliseconds = 30000;
constexpr DWORD kServiceStartPause = 50;
// A command may be suspended while it starts a server. Who would not use that one anyway does not wait long for it.
constexpr DWORD kPatienceWithStrangers = 3000;

std::atomic<void (*)(std::string_view)> ending_listener = nullptr;
std::atomic<bool> uses_only_own_servers = false;

std::u16string ReadClassesValue(const std::u16string& path, std::u16string_view name) {
  sys::RegKey key;
  if (key.Open(sys::RegRoot::kClassesRoot, path) != ERROR_SUCCESS) return {};
  return key.Text(name).value_or(u"");
}

// The program behind a class, as the registry describes it.
struct Application {
  GUID id;
  std::string program;
  std::u16string service;  // empty for a program that runs as long as it has clients
};

std::optional<Application> FindApplication(const CLSID& class_id, const GUID& place) {
  const std::u16string class_key = u"CLSID\\" + sys::GuidText(class_id);
  const std::u16string program = ReadClassesValue(class_key + u"\\LocalServer32", u"");
  const std::u16string text = ReadClassesValue(class_key, u"AppID");
  const std::optional<GUID> id = sys::ParseGuid(std::u16string_view(text));
  if (program.empty() || !id) return std::nullopt;
  if (place != GUID()) return Application{place, text::Format("\"%S\" %S", program, sys::GuidText(place)), u""};
  return Application{*id, text::ToUtf8(program), ReadClassesValue(u"AppID\\" + text, u"LocalService")};
}

// Waits while it has this state. The one that it has then.
DWORD StateAfter(const std::u16string& service, DWORD passing) {
  sys::ServiceStatus status;
  for (DWORD waited = 0; waited < kServiceStartMilliseconds; waited += kServiceStartPause) {
    if (sys::QueryServiceStatus(service, &status) != ERROR_SUCCESS) return SERVICE_STOPPED;
    if (status.state != passing) break;
    sys::Sleep(kServiceStartPause);
  }
  return status.state;
}

// True when it listens.
bool Start(const Application& application) {
  if (application.service.empty()) return sys::LaunchService(application.program) == ERROR_SUCCESS;
  const DWORD error = sys::StartService(application.service);
  if (error != ERROR_SERVICE_ALREADY_RUNNING) return error == ERROR_SUCCESS;
  // Somebody else has started it, or it is about to stop.
  return StateAfter(application.service, SERVICE_START_PENDING) == SERVICE_RUNNING;
}

// Whether a server listens there that this process won't use.
bool IsStrangerAt(const std::string& path) {
  if (!uses_only_own_servers) return false;
  const std::optional<pid_t> listener = sys::ListenerAt(path, SOCK_STREAM);
  return listener && !sys::WasLaunchedHere(*listener);
}

// The second look is for one that has taken the socket meanwhile.
std::shared_ptr<HostProcess> Connect(const std::string& path) {
  if (IsStrangerAt(path)) return nullptr;
  const std::shared_ptr<HostProcess> host = HostProcess::Connect(path);
  return IsStrangerAt(path) ? nullptr : host;
}

// It may belong to another account, and take no signal from this one.
void Displace(const Application& application, const std::string& path) {
  unlink(path.c_str());
  if (application.service.empty()) return;
  sys::ControlService(application.service, SERVICE_CONTROL_STOP);
  StateAfter(application.service, SERVICE_RUNNING);
  StateAfter(application.service, SERVICE_STOP_PENDING);
}

// The processes that this one has objects of, by their sockets.
class HostTable {
 public:
  // Starts the application when nobody listens; null when that fails. A process that a caller has given up isn't
  // reached again.
  std::shared_ptr<HostProcess> Reach(const Application& application, const HostProcess* given_up);

 private:
  struct Entry {
    std::mutex lock;  // held while the process is looked for, and started when there is none
    std::weak_ptr<HostProcess> host;
  };

  std::mutex lock_;  // guards the map
  std::map<std::string, Entry> entries_;
};

// It is never destroyed: objects may be created until the very end of the process.
HostTable& Hosts() {
  static HostTable& table = *new HostTable;
  return table;
}

std::shared_ptr<HostProcess> HostTable::Reach(const Application& application, const HostProcess* given_up) {
  const std::string path = ServerSocketPath(application.id);
  std::unique_lock hold(lock_);
  Entry& entry = entries_[path];
  hold.unlock();

  const std::lock_guard hold_entry(entry.lock);
  std::shared_ptr<HostProcess> host = entry.host.lock();
  if (host && host.get() != given_up && !host->is_lost()) return host;
  host = Connect(path);
  if (!host) {
    sys::NamedMutex starter(u"start of " + sys::GuidText(application.id));
    std::unique_lock<sys::NamedMutex> only_one;
    if (starter.Lock(uses_only_own_servers ? kPatienceWithStrangers : sys::kInfinite)) {
      only_one = std::unique_lock(starter, std::adopt_lock);
    }
    if (IsStrangerAt(path)) Displace(application, path);
    host = Connect(path);
    // The new process ends with its last client, and another one may have come and gone before this one.
    for (int i = 0; !host && i < kMostAttempts && Start(application); ++i) host = Connect(path);
  }
  entry.host = host;
  return host;
}

}  // namespace

std::string ServerSocketPath(const GUID& application) {
  return sys::RunFilePath("server", sys::GuidText(application));
}

bool EndLocalServer(const CLSID& id, std::string_view notice, const GUID& place) {
  const std::optional<Application> application = FindApplication(id, place);
  if (!application || !sys::SignalListener(ServerSocketPath(application->id), SOCK_STREAM, SIGKILL)) return false;
  if (const auto listener = ending_listener.load()) listener(notice);
  return true;
}

void TellOfEndedServers(void (*listener)(std::string_view notice)) {
  ending_listener = listener;
}

void UseOnlyOwnServers() {
  uses_only_own_servers = true;
}

HRESULT CreateInLocalServer(const GUID& place, const CLSID& id, const IID& interface_id, void** object) {
  const std::optional<Application> application = FindApplication(id, place);
  if (!application) return REGDB_E_CLASSNOTREG;
  const RemoteClass* const type = RemoteClass::Find(id);
  if (!type) return E_NOINTERFACE;  // nobody linked the proxy

  Parcel request;
  request.AddNumber(kNewObject);
  request.AddGuid(id);
  std::shared_ptr<HostProcess> host;
  for (int i = 0; i < kMostAttempts; ++i) {
    host = Hosts().Reach(*application, host.get());
    if (!host) break;
    OutgoingCall call;
    const HRESULT result = host->Call(request, &call);
    const bool has_ended =
        result == RPC_S_CALL_FAILED || result == RPC_S_CALL_FAILED_DNE || result == RPC_S_CALL_CANCELLED;
    if (has_ended || result == CO_E_SERVER_STOPPING) continue;
    if (FAILED(result)) return result;
    return type->make_proxy(RemoteObject(host, call.results.TakeNumber()))->QueryInterface(interface_id, object);
  }
  return RPC_S_SERVER_UNAVAILABLE;
}

}  // namespace com
