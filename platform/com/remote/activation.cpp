#include "platform/com/remote/activation.h"

#include <signal.h>
#include <sys/socket.h>

#include <map>

#include "platform/com/ending_servers.h"
#include "platform/com/local_server.h"
#include "platform/com/remote/host_process.h"
#include "platform/system/clock.h"
#include "platform/system/listener_signal.h"
#include "platform/system/named_mutex.h"
#include "platform/system/registry.h"
#include "platform/system/run_file.h"
#include "platform/system/service.h"
#include "platform/system/service_launch.h"
#include "platform/text/convert.h"

namespace com {
namespace {

// The process may end just then, or take no more clients, and the next one has to start.
constexpr int kMostAttempts = 3;

constexpr DWORD kServiceStartMilliseconds = 30000;
constexpr DWORD kServiceStartPause = 50;

std::atomic<void (*)(std::string_view)> ending_listener = nullptr;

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

std::optional<Application> FindApplication(const CLSID& class_id) {
  const std::u16string class_key = u"CLSID\\" + sys::GuidText(class_id);
  const std::u16string program = ReadClassesValue(class_key + u"\\LocalServer32", u"");
  const std::u16string text = ReadClassesValue(class_key, u"AppID");
  const std::optional<GUID> id = sys::ParseGuid(std::u16string_view(text));
  if (program.empty() || !id) return std::nullopt;
  return Application{*id, text::ToUtf8(program), ReadClassesValue(u"AppID\\" + text, u"LocalService")};
}

// True when it listens.
bool Start(const Application& application) {
  if (application.service.empty()) return sys::LaunchService(application.program) == ERROR_SUCCESS;
  const DWORD error = sys::StartService(application.service);
  if (error != ERROR_SERVICE_ALREADY_RUNNING) return error == ERROR_SUCCESS;
  // Somebody else has started it, or it is about to stop.
  sys::ServiceStatus status;
  for (DWORD waited = 0; waited < kServiceStartMilliseconds; waited += kServiceStartPause) {
    if (sys::QueryServiceStatus(application.service, &status) != ERROR_SUCCESS) return false;
    if (status.state != SERVICE_START_PENDING) break;
    sys::Sleep(kServiceStartPause);
  }
  return status.state == SERVICE_RUNNING;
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
  host = HostProcess::Connect(path);
  if (!host) {
    sys::NamedMutex starter(u"start of " + sys::GuidText(application.id));
    const std::lock_guard only_one(starter);
    host = HostProcess::Connect(path);
    if (!host && Start(application)) host = HostProcess::Connect(path);
  }
  entry.host = host;
  return host;
}

}  // namespace

std::string ServerSocketPath(const GUID& application) {
  return sys::RunFilePath("server", sys::GuidText(application));
}

bool EndLocalServer(const CLSID& id, std::string_view notice) {
  const std::optional<Application> application = FindApplication(id);
  if (!application || !sys::SignalListener(ServerSocketPath(application->id), SOCK_STREAM, SIGKILL)) return false;
  if (const auto listener = ending_listener.load()) listener(notice);
  return true;
}

void TellOfEndedServers(void (*listener)(std::string_view notice)) {
  ending_listener = listener;
}

HRESULT CreateInLocalServer(const CLSID& id, const IID& interface_id, void** object) {
  const std::optional<Application> application = FindApplication(id);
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
    const bool has_ended = result == RPC_S_CALL_FAILED || result == RPC_S_CALL_FAILED_DNE;
    if (has_ended || result == CO_E_SERVER_STOPPING) continue;
    if (FAILED(result)) return result;
    return type->make_proxy(RemoteObject(host, call.results.TakeNumber()))->QueryInterface(interface_id, object);
  }
  return RPC_S_SERVER_UNAVAILABLE;
}

}  // namespace com
