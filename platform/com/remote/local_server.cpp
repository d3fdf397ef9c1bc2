// The server's side of calls from other processes: it listens, creates objects and runs their calls.
#include "platform/com/local_server.h"

#include <poll.h>
#include <sys/socket.h>

#include <list>
#include <system_error>
#include <thread>

#include "platform/com/remote/activation.h"
#include "platform/com/remote/call_guard.h"
#include "platform/com/remote/clients.h"
#include "platform/com/remote/host_process.h"
#include "platform/system/long_wait.h"
#include "platform/system/service_launch.h"
#include "platform/system/trace.h"
#include "platform/text/format.h"

namespace com {
namespace {

constexpr int kIdleMilliseconds = 20000;  // the client that had this process started may have ended since
constexpr DWORD kPauseMilliseconds = 100;

// One of a client's connections, with the thread that serves it.
struct Line {
  explicit Line(sys::Socket socket) : connection(std::move(socket)) {}
  const Connection connection;
  std::atomic<bool> has_ended = false;
  std::thread thread;
};

}  // namespace

struct LocalServer::State {
  explicit State(Ending ending) : clients(ending) {}

  void Listen();
  void ForgetEndedLines();
  void Accept();
  void Serve(const Connection& connection);
  void ServeClient(const Connection& connection);
  void ServeCalls(const Connection& connection, const GUID& id);
  HRESULT Run(Client* client, IncomingCall* call);
  HRESULT Create(Client* client, IncomingCall* call);

  Clients clients;
  CallGuard guard;
  sys::Socket listener;
  std::list<Line> lines;  // the listening thread's, and after its end the destructor's
  std::thread listening;
};

void LocalServer::State::Listen() {
  pollfd entries[] = {{clients.closed().descriptor(), POLLIN, 0}, {listener.descriptor(), POLLIN, 0}};
  while (true) {
    const int ready = poll(entries, std::size(entries), kIdleMilliseconds);
    if (ready > 0 && entries[0].revents) break;
    ForgetEndedLines();
    if (ready == 0) clients.CloseWithoutClients();
    if (ready > 0) Accept();
  }
  listener = sys::Socket();  // whoever has just connected finds that nobody listens
}

void LocalServer::State::ForgetEndedLines() {
  lines.remove_if([](Line& line) {
    if (!line.has_ended) return false;
    line.thread.join();
    return true;
  });
}

void LocalServer::State::Accept() {
  sys::Socket socket(accept4(listener.descriptor(), nullptr, nullptr, SOCK_CLOEXEC));
  if (!socket.is_open()) {
    WaitFor(clients.closed(), kPauseMilliseconds);  // too many files are open
    return;
  }
  Line& line = lines.emplace_back(std::move(socket));
  try {
    line.thread = std::thread([this, &line] {
      Serve(line.connection);
      line.connection.ShutDown();
      line.has_ended = true;
    });
  } catch (const std::system_error& error) {
    sys::Trace(error.what());
    lines.pop_back();
  }
}

void LocalServer::State::Serve(const Connection& connection) {
  const HRESULT result = Guard([&] {
    Parcel greeting;
    if (!connection.Receive(&greeting)) return S_OK;
    const GUID id = greeting.TakeGuid();
    id == kNewClient ? ServeClient(connection) : ServeCalls(connection, id);
    return S_OK;
  });
  if (FAILED(result)) sys::Trace(text::Format("A client's connection ends with 0x%08lX", result));
}

void LocalServer::State::ServeClient(const Connection& connection) {
  const std::optional<GUID> id = clients.Admit();
  if (!id) return;
  Parcel parcel;
  parcel.AddGuid(*id);
  connection.Send(parcel);
  const HRESULT result = Guard([&] {
    while (connection.Receive(&parcel)) clients.Find(*id)->Release(parcel.TakeNumber());
    return S_OK;
  });
  clients.Dismiss(*id);
  Check(result);
}

void LocalServer::State::ServeCalls(const Connection& connection, const GUID& id) {
  while (true) {
    IncomingCall call;  // an emptied one would keep the room of the largest call while the thread waits
    if (!connection.Receive(&call.arguments)) return;
    call.caller = std::make_shared<Caller>(&connection);
    const std::shared_ptr<Client> client = clients.Find(id);
    const CallGuard::Call guarded(&guard, call.caller);
    const sys::LongWaitListener listener([&](bool waits) { call.caller->TellLongWait(waits); });
    const HRESULT result = client ? Run(client.get(), &call) : RPC_E_DISCONNECTED;
    if (!call.caller->Answer(result, call.results)) return;
  }
}

HRESULT LocalServer::State::Run(Client* client, IncomingCall* call) {
  const ULONGLONG id = call->arguments.TakeNumber();
  if (id == kNewObject) return Create(client, call);
  const HeldObject held = client->Find(id);
  if (!held.object) return RPC_E_DISCONNECTED;
  try {
    return held.type->methods.at(call->arguments.TakeNumber())(held.object.get(), call);
  } catch (...) {
    sys::Trace("An exception leaves a method that another process has called");
    call->results = {};
    return RPC_E_SERVERFAULT;
  }
}

HRESULT LocalServer::State::Create(Client* client, IncomingCall* call) {
  if (clients.is_closed()) return CO_E_SERVER_STOPPING;
  const CLSID id = call->arguments.TakeGuid();
  const ClassObject::Creator create = ClassObject::Find(id);
  const RemoteClass* const type = RemoteClass::Find(id);
  if (!create || !type) return CLASS_E_CLASSNOTAVAILABLE;
  Ptr<IUnknown> object;
  const HRESULT result = Guard([&] { return create(type->interface_id, object.OutVoid()); });
  if (SUCCEEDED(result)) call->results.AddNumber(client->Add({object, type}));
  return result;
}

LocalServer::LocalServer(const GUID& application, Ending ending) : state_(std::make_unique<State>(ending)) {
  sys::Starter starter;
  const std::string path = ServerSocketPath(application);
  if (HostProcess::Connect(path)) throw std::system_error(EADDRINUSE, std::generic_category(), path);
  state_->listener = sys::NewLocalSocket(SOCK_STREAM);
  if (!sys::ListenAt(state_->listener, path)) throw std::system_error(errno, std::generic_category(), path);
  state_->listening = std::thread(&State::Listen, state_.get());
  starter.Tell(ERROR_SUCCESS);
}

LocalServer::~LocalServer() {
  Close();
  state_->listening.join();
  for (const Line& line : state_->lines) line.connection.ShutDown();
  for (Line& line : state_->lines) line.thread.join();
}

void LocalServer::Close() {
  state_->clients.Close();
}

sys::Waitable& LocalServer::closed() {
  return state_->clients.closed();
}

}  // namespace com
