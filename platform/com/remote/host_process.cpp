/*
 * Makes calls into another process and serves the call-backs that come meanwhile on the calling
 * thread. A call takes an idle connection or opens one, and gives it back only after a complete
 * answer; calls at the same time thus use different ones. Releases go over the standing connection
 * instead and wait for no reply.
 */
#include "platform/com/remote/host_process.h"

#include <sys/socket.h>

#include "platform/com/local_server.h"
#include "platform/system/clock.h"
#include "platform/system/long_wait.h"

namespace com {

// Each holds a thread of the host, so those that only a burst of calls has needed are closed again.
constexpr size_t kMostIdleConnections = 32;
constexpr DWORD kIdleMilliseconds = 10000;

std::shared_ptr<HostProcess> HostProcess::Connect(const std::string& path) {
  sys::Socket socket = sys::NewLocalSocket(SOCK_STREAM);
  if (!sys::ConnectTo(socket, path)) return nullptr;
  Connection connection(std::move(socket));
  Parcel request, answer;
  request.AddGuid(kNewClient);
  if (!connection.Send(request) || !connection.Receive(&answer)) return nullptr;
  return std::make_shared<HostProcess>(path, std::move(connection), answer.TakeGuid());
}

std::optional<Connection> HostProcess::TakeConnection() {
  {
    const std::lock_guard hold(lock_);
    if (!idle_.empty()) {
      Connection connection = std::move(idle_.back().connection);
      idle_.pop_back();
      return connection;
    }
  }
  sys::Socket socket = sys::NewLocalSocket(SOCK_STREAM);
  if (!sys::ConnectTo(socket, path_)) return std::nullopt;
  Connection connection(std::move(socket));
  Parcel greeting;
  greeting.AddGuid(client_);
  // Nothing comes back for the greeting, so the request can follow at once.
  if (!connection.Send(greeting)) return std::nullopt;
  return connection;
}

// The last to come is the first to be taken, so the first one has been idle for longest.
void HostProcess::KeepConnection(Connection connection) {
  const DWORD now = sys::TickCount();
  const std::lock_guard hold(lock_);
  idle_.push_back({std::move(connection), now});
  // Closes one connection at most, and only when another comes back: without calls, idle ones stay
  // open. The unsigned difference holds when the tick count wraps: from 0xFFFFFFFB to 5 it is 10.
  if (idle_.size() > kMostIdleConnections || now - idle_.front().since > kIdleMilliseconds) idle_.erase(idle_.begin());
}

HRESULT HostProcess::Call(const Parcel& request, OutgoingCall* call) {
  std::optional<Connection> connection = is_lost() ? std::nullopt : TakeConnection();
  if (!connection || !connection->Send(request)) return RPC_S_CALL_FAILED_DNE;
  std::optional<sys::LongWait> wait;
  bool has_begun = false;
  for (Parcel asked; connection->Receive(&asked);) {
    const ULONGLONG call_back = asked.TakeNumber();
    if (call_back == kCallWaits || call_back == kCallGoesOn) {
      call_back == kCallWaits ? void(wait.emplace()) : wait.reset();
      has_begun = true;
      continue;
    }
    if (call_back == kCallIsOver) {
      const HRESULT result = HRESULT(asked.TakeNumber());
      call->results = std::move(asked);
      KeepConnection(std::move(*connection));
      return result;
    }
    Parcel done, answer;
    // Call-backs count from 1, as 0 is kCallIsOver: number 1 is call_backs[0].
    const HRESULT result = Guard([&] { return call->call_backs.at(call_back - 1)(&asked, &done); });
    answer.AddNumber(ULONGLONG(result));
    answer.AddAll(done);
    connection->Send(answer);  // when that fails, there is nothing to receive either
  }
  has_failed_ = true;
  // The result tells how far the call came. Without a notice it had not begun; if the last one was
  // kCallWaits, it was only waiting, which CallGuard also says to the others before its process
  // ends. Otherwise it may have done part of its work.
  if (!has_begun) return RPC_S_CALL_FAILED_DNE;
  return wait ? RPC_S_CALL_CANCELLED : RPC_S_CALL_FAILED;
}

void HostProcess::Release(ULONGLONG object) {
  Parcel request;
  request.AddNumber(object);
  const std::lock_guard hold(lock_);
  // The lock keeps releases from several threads from mixing their bytes on the one connection.
  standing_.Send(request);
}

// The reference keeps the HostProcess alive as long as one of its objects is in use, since
// HostTable has only a weak one.
RemoteObject::RemoteObject(std::shared_ptr<HostProcess> host, ULONGLONG id) : host_(std::move(host)), id_(id) {}

RemoteObject::~RemoteObject() {
  if (host_) host_->Release(id_);
}

HRESULT RemoteObject::Call(DWORD method, OutgoingCall* call) const {
  Parcel request;
  request.AddNumber(id_);
  request.AddNumber(method);
  request.AddAll(call->arguments);
  return host_->Call(request, call);
}

}  // namespace com
