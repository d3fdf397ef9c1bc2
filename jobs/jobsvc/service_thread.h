// The thread of the transfer service. It starts the chains of the job library, on request and by its timers, one at a
// time: a request that meets a running chain is dropped.
#pragma once

#include <functional>

#include "jobs/jobslib/jobslib.h"
#include "jobs/jobsvc/timers.h"
#include "platform/system/named_event.h"

namespace jobs {

// Other processes may set these too. Each stays set until it is handled.
enum Request : size_t { SVC_EV_STOP, SVC_EV_TRXUP, SVC_EV_TRXDOWN, SVC_EV_MERGE, SVC_EV_REFRESH, kRequests };
const char* NameOf(Request request);

class ServiceThread {
 public:
  // `control` is the service's handler, through which the timers make their requests. Fails with a _com_error or a
  // std::system_error.
  ServiceThread(const BannerLog& log, std::function<void(DWORD)> control);

  void Signal(Request request) { requests_[request]->Set(); }
  // No request but the stop is taken in between. A chain that runs goes on.
  void Pause() { may_work_.Reset(); }
  void Continue() { may_work_.Set(); }
  // Until the stop request has ended all chains.
  void Join() { thread_->Join(); }

 private:
  using Manager = std::unique_ptr<CJobManager, void (*)(CJobManager*)>;

  void InitWaitEvents();
  void Run();
  void ArmTimers();
  void StartChain(Chain chain);
  void OnTimer(Chain chain);

  const BannerLog& log_;
  const std::function<void(DWORD)> control_;
  std::array<std::unique_ptr<sys::NamedEvent>, kRequests> requests_;
  sys::Event may_work_{true, true};
  Timers timers_;
  const LibraryLog library_log_;
  const std::array<Manager, kChains> managers_;
  std::optional<sys::Thread> thread_;
};

}  // namespace jobs
