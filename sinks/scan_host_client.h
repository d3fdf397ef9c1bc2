// An object in the scan host that a sink keeps: made when it is needed, and anew when the scan host has ended. Any
// thread may use it; each works with a reference of its own. No call waits for the host longer than its watch allows.
#pragma once

#include <functional>
#include <mutex>

#include "platform/com/local_server.h"
#include "platform/system/clock.h"
#include "sinks/host_watch.h"
#include "sinks/log.h"

namespace sinks {

constexpr HRESULT EVENT_E_INTERNALEXCEPTION = HRESULT(0x80040205);

// Whether a new object may succeed where this one has failed.
constexpr bool RpcRestartSet(HRESULT result) {
  return result == RPC_E_SERVERFAULT || result == RPC_E_DISCONNECTED || result == RPC_S_SERVER_UNAVAILABLE ||
         result == RPC_S_CALL_FAILED || result == RPC_S_CALL_FAILED_DNE || result == RPC_S_CALL_CANCELLED ||
         result == RPC_S_CALL_OVERDRAWN || result == RPC_S_CALL_CRASHED;
}

// Runs a call into the scan host. An exception out of it becomes a result, and is told.
template <class Call>
HRESULT Attempt(HRESULT exception_result, std::u16string_view exception_text, Call call) {
  try {
    return call();
  } catch (...) {
    LogError(exception_text);
    return exception_result;
  }
}

template <class Interface>
class ScanHostClient {
 public:
  struct Current {
    com::Ptr<Interface> engine;  // null when there is none
    DWORD context = 0;
    DWORD stamp = 0;  // tells one engine from the next
  };
  Current getScanEngine();
  // Does nothing when there is another engine than the one with the caller's stamp.
  HRESULT initScanEngine(DWORD stamp);
  HRESULT uninitScanEngine();

 protected:
  // The place is that of the host, as com::CreateInServer has it.
  ScanHostClient(const char16_t* name, const CLSID& class_id, const GUID& place = {})
      : name_(name), class_id_(class_id), place_(place), watch_(place) {}
  ~ScanHostClient() = default;
  ScanHostClient(const ScanHostClient&) = delete;
  ScanHostClient& operator=(const ScanHostClient&) = delete;

  virtual HRESULT InitEngine(Interface* engine, DWORD* context) = 0;
  virtual HRESULT UninitEngine(Interface* engine, DWORD context) = 0;

  HRESULT CreateEngine(com::Ptr<Interface>* engine) {
    const HostWatch::Call watched(&watch_, HostWatch::Call::kOther);
    return com::CreateInServer(place_, class_id_, Interface::kId, engine->OutVoid());
  }
  HRESULT TakeEngine(Current* taken);  // makes one when there is none
  void ForgetEngine(DWORD stamp);      // unless there is another one since

  using Step = std::function<HRESULT()>;
  HRESULT RunWatched(const Step& scan) {
    const HostWatch::Call watched(&watch_, HostWatch::Call::kScan);
    LogInfo(Named(u"::processItem,Scanning..."));
    const HRESULT result = Attempt(RPC_E_SERVERFAULT, Named(u"::processItem,Scanning...EXCEPTION"), scan);
    LogInfo(u"Scanning returned %#x", result);
    if (RpcRestartSet(result)) LogError(u"Failure reported,Scan Engine possibly unavailable [0x%X].", result);
    return result;
  }

  // The client's name in front of a text of the log.
  std::u16string Named(std::u16string_view text) const { return std::u16string(name_).append(text); }

 private:
  HRESULT StartEngine();  // under the lock
  HRESULT MakeScanEngine(Current* made);

  const char16_t* const name_;
  const CLSID class_id_;
  const GUID place_;
  HostWatch watch_;
  std::mutex lock_;  // guards what follows
  Current current_;
};

template <class Interface>
typename ScanHostClient<Interface>::Current ScanHostClient<Interface>::getScanEngine() {
  const std::lock_guard hold(lock_);
  return current_;
}

template <class Interface>
HRESULT ScanHostClient<Interface>::initScanEngine(DWORD stamp) {
  const std::lock_guard hold(lock_);
  if (current_.engine && stamp != current_.stamp) {
    LogError(Named(u"::initScanEngine,Scan Engine restarted by another thread."));
    return S_OK;
  }
  return StartEngine();
}

template <class Interface>
HRESULT ScanHostClient<Interface>::TakeEngine(Current* taken) {
  const std::lock_guard hold(lock_);
  const HRESULT result = current_.engine ? S_OK : StartEngine();
  *taken = current_;
  return result;
}

template <class Interface>
void ScanHostClient<Interface>::ForgetEngine(DWORD stamp) {
  Current forgotten;  // is released outside the lock
  const std::lock_guard hold(lock_);
  if (current_.stamp == stamp) std::swap(forgotten, current_);
}

template <class Interface>
HRESULT ScanHostClient<Interface>::StartEngine() {
  LogInfo(Named(u"::initScanEngine,__initScanEngine..."));
  Current made;
  const HRESULT result = MakeScanEngine(&made);
  if (FAILED(result)) {
    LogError(Named(u"::initScanEngine,__initScanEngine...FAILED[0x%X]"), result);
    return result;
  }
  LogInfo(Named(u"::initScanEngine,__initScanEngine...ok"));
  current_ = std::move(made);
  return S_OK;
}

template <class Interface>
HRESULT ScanHostClient<Interface>::MakeScanEngine(Current* made) {
  constexpr int kMostAttempts = 3;
  constexpr std::u16string_view kException = u"Initializing Scan Engine...EXCEPTION";
  const HostWatch::Call watched(&watch_, HostWatch::Call::kOther);
  LogInfo(Named(u"::__initScanEngine,"));
  LogInfo(u"Instantiating Scan Engine...");
  HRESULT result = E_FAIL;
  for (int i = 1; i <= kMostAttempts; ++i) {
    result = Attempt(EVENT_E_INTERNALEXCEPTION, kException, [&] { return CreateEngine(&made->engine); });
    if (FAILED(result)) {
      LogError(u"Instantiating Scan Engine...FAILED[0x%X]", result);
      continue;
    }
    LogInfo(u"Instantiating Scan Engine...ok");
    LogInfo(u"Initializing Scan Engine...");
    result =
        Attempt(EVENT_E_INTERNALEXCEPTION, kException, [&] { return InitEngine(made->engine.get(), &made->context); });
    if (!RpcRestartSet(result)) break;  // another mail may just have ended the host
  }
  if (FAILED(result)) {
    LogError(u"Initializing Scan Engine...FAILED[0x%X]", result);
    return result;
  }
  LogInfo(u"Initializing Scan Engine...ok");
  made->stamp = sys::TickCount();
  return result;
}

template <class Interface>
HRESULT ScanHostClient<Interface>::uninitScanEngine() {
  const std::lock_guard hold(lock_);
  HRESULT result = S_OK;
  if (current_.engine) {
    const HostWatch::Call watched(&watch_, HostWatch::Call::kOther);
    LogInfo(u"Uninitializing Scan Engine...");
    result = Attempt(E_FAIL, u"Uninitializing Scan Engine...EXCEPTION",
                     [&] { return UninitEngine(current_.engine.get(), current_.context); });
    if (SUCCEEDED(result)) LogInfo(u"Uninitializing Scan Engine...ok");
  }
  current_ = {};
  LogInfo(Named(u"::uninitScanEngine...ok"));
  return result;
}

}  // namespace sinks
