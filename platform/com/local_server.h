// Classes whose objects live in another process of the installation. Creating one with the local-server context starts
// the program that `LocalServer32` names, unless it runs. com::RemoteClass makes a class callable from there.
#pragma once

#include <functional>
#include <memory>

#include "platform/com/activation.h"
#include "platform/system/wait.h"

// What a call into another process can end with, beside the method's own result. After the last six the object is of
// no more use.
constexpr HRESULT RPC_S_SERVER_UNAVAILABLE = HRESULT(0x800706BA);  // nobody listens, and the program can't be started
constexpr HRESULT RPC_E_SERVERFAULT = HRESULT(0x80010105);         // an exception left the method
constexpr HRESULT RPC_E_DISCONNECTED = HRESULT(0x80010108);        // the object no longer exists
constexpr HRESULT RPC_S_CALL_FAILED = HRESULT(0x800706BE);         // the process was ended during the call
constexpr HRESULT RPC_S_CALL_CANCELLED = HRESULT(0x8007071A);   // it ended while the call waited (system/long_wait.h)
constexpr HRESULT RPC_S_CALL_FAILED_DNE = HRESULT(0x800706BF);  // it was gone before the call
constexpr HRESULT RPC_S_CALL_OVERDRAWN = HRESULT(0x80070718);   // it had to end, for the call took too much of its time
constexpr HRESULT RPC_S_CALL_CRASHED = HRESULT(0x8007042B);     // the call has crashed it

namespace com {

// As CoCreateInstance with the local-server context. With a place the object is in a further process of the program,
// which serves only those who name the same one, and finds it in its command line.
PLATFORM_API HRESULT CreateInServer(const GUID& place, const CLSID& id, const IID& interface_id, void** object);

// A class that this process offers while the object exists: to itself, and through LocalServer to others.
class PLATFORM_API ClassObject {
 public:
  // Makes an object or hands one out; runs on any thread.
  using Creator = std::function<HRESULT(const IID& interface_id, void** object)>;

  ClassObject(const CLSID& id, Creator create);
  ~ClassObject();
  ClassObject(const ClassObject&) = delete;
  ClassObject& operator=(const ClassObject&) = delete;
  static Creator Find(const CLSID& id);  // empty for a class that isn't offered

 private:
  const CLSID id_;
  const Creator create_;
};

// Lets other processes create objects of the classes that this one offers. Only the installation's owner and group can.
class PLATFORM_API LocalServer {
 public:
  enum class Ending { kWithLastClient, kNever };

  // `application` is the AppID under which the program's classes are registered, or the place. It throws
  // std::system_error when it can't listen, or another process takes its clients.
  LocalServer(const GUID& application, Ending ending);
  ~LocalServer();  // releases what clients hold, and waits for their calls
  LocalServer(const LocalServer&) = delete;
  LocalServer& operator=(const LocalServer&) = delete;

  // Takes no new clients and makes no new objects. Whoever needs one starts another process.
  void Close();
  // Signalled when it is closed, also because the last client has gone or none has come in time.
  sys::Waitable& closed();

 private:
  struct State;
  const std::unique_ptr<State> state_;
};

}  // namespace com
