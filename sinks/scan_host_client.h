// An object in the scan host that a sink keeps: made when it is needed, and anew when the scan host has ended. Any
// thread may use it; each works with a reference of its own. No call waits for the host longer than its watch allows.
#pragma once

#include <functional>
#include <mutex>
#include <shared_mutex>

#include "platform/com/activation.h"
#include "platform/com/local_server.h"
#include "platform/system/clock.h"
#include "sinks/host_watch.h"
#include "sinks/log.h"

namespace sinks {

constexpr HRESULT EVENT_E_INTERNALEXCEPTION = HRESULT(0x80040205);

// Whether a new object may succeed where this one has failed.
constexpr bool RpcRestartSet(HRESULT result) {
  return result == RPC_E_SERVERFAULT || result == RPC_E_DISCONNECTED || result == RPC_S_SERVER_UNAVAILABLE ||
         result == RPC_S_CALL_FAILED || result == RPC_S_CALL_FAILED_DNE;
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
  ScanHostClient(const char16_t* name, const CLSID& class_id) : name_(name), class_id_(class_id) {}
  ~ScanHostClient() = default;
  ScanHostClient(const ScanHostClient&) = delete;
  ScanHostClient& operator=(const ScanHostClient&) = delete;

  virtual HRESULT InitEngine(Interface* engine, DWORD* context) = 0;
  virtual HRESULT UninitEngine(Interface* engine, DWORD context) = 0;

  HRESULT CreateEngine(com::Ptr<Interface>* engine) {
    const HostWatch::Call watched(&watch_, HostWatch::Call::kOther);
    return CoCreateInstance(class_id_, nullptr, CLSCTX_LOCAL_SERVER, Interface::kId, engine->OutVoid());
  }

  using Step = std::function<HRESULT()>;
  // Runs `scan`. When the scan host has failed, starts a new engine in place of the one with the stamp, prepares and
  // runs it once more, with no other scan beside it: a mail that ends every host then takes no other one along.
  HRESULT RunWithRestart(DWORD stamp, const Step& scan, const Step& prepare_again);

  // The client's name in front of a text of the log.
  std::u16string Named(std::u16string_view text) const { return std::u16string(name_).append(text); }

 private:
  HRESULT MakeScanEngine(Current* made);
  HRESULT Restart(DWORD stamp);
  HRESULT RunAgain(DWORD stamp, const Step& scan, const Step& prepare_again);
  HRESULT RunWatched(HRESULT exception_result, std::u16string_view exception_text, const Step& scan) {
    const HostWatch::Call watched(&watch_, HostWatch::Call::kScan);
    return Attempt(exception_result, Named(exception_text), scan);
  }

  const char16_t* const name_;
  const CLSID class_id_;
  HostWatch watch_;
  std::shared_mutex scans_;  // first scans share it, a second one has it alone
  std::mutex entry_;         // to `scans_`: new mail doesn't pass a second scan that waits
  std::mutex lock_;          // guards what follows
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
    if (SUCCEEDED(result)) break;
    if (i < kMostAttempts) LogInfo(u"Instantiating Scan Engine...FAILED[0x%X],Retrying...", result);
  }
  if (FAILED(result)) {
    LogError(u"Instantiating Scan Engine...FAILED[0x%X]", result);
    return result;
  }
  LogInfo(u"Instantiating Scan Engine...ok");
  LogInfo(u"Initializing Scan Engine...");
  result =
      Attempt(EVENT_E_INTERNALEXCEPTION, kException, [&] { return InitEngine(made->engine.get(), &made->context); });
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

template <class Interface>
HRESULT ScanHostClient<Interface>::Restart(DWORD stamp) {
  LogInfo(u"Restarting Scan Engine...");
  HRESULT result = uninitScanEngine();
  if (FAILED(result)) LogError(u"Uninit scan engine...FAILED[0x%X]", result);
  result = initScanEngine(stamp);
  FAILED(result) ? LogInfo(u"Restarting Scan Engine...FAILED[0x%X]", result) : LogInfo(u"Restarting Scan Engine...ok");
  return result;
}

template <class Interface>
HRESULT ScanHostClient<Interface>::RunWithRestart(DWORD stamp, const Step& scan, const Step& prepare_again) {
  LogInfo(Named(u"::processItem,Scanning..."));
  std::unique_lock entering(entry_);
  std::shared_lock beside_others(scans_);
  entering.unlock();
  const HRESULT result = RunWatched(RPC_E_SERVERFAULT, u"::processItem,Scanning[1]...EXCEPTION", scan);
  beside_others.unlock();
  LogInfo(u"Scanning returned %#x", result);
  if (!RpcRestartSet(result)) return result;
  LogError(u"Failure reported,Scan Engine possibly unavailable [0x%X].", result);
  entering.lock();
  const std::lock_guard alone(scans_);
  return RunAgain(stamp, scan, prepare_again);
}

template <class Interface>
HRESULT ScanHostClient<Interface>::RunAgain(DWORD stamp, const Step& scan, const Step& prepare_again) {
  const auto run = [&] {
    const HRESULT prepared = prepare_again();
    if (FAILED(prepared)) return prepared;
    return RunWatched(EVENT_E_INTERNALEXCEPTION, u"::processItem,Scanning[2]...EXCEPTION", scan);
  };
  // The engine that another mail has started meanwhile serves, unless its host is gone too.
  if (const Current newer = getScanEngine(); newer.engine && newer.stamp != stamp) {
    const HRESULT result = run();
    if (result != RPC_S_CALL_FAILED_DNE) return result;
  }
  const HRESULT result = Restart(stamp);
  return FAILED(result) ? result : run();
}

}  // namespace sinks
