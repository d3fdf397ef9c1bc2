#include "scanhost/module.h"

#include <malloc.h>
#include <signal.h>
#include <syslog.h>
#include <unistd.h>

#include <cstdio>
#include <system_error>

#include "platform/com/local_server.h"
#include "platform/system/error.h"
#include "platform/system/registry.h"
#include "platform/system/trace.h"
#include "platform/system/wait.h"
#include "platform/text/format.h"
#include "scanhost/active_scans.h"
#include "scanhost/list_route_wrapper.h"
#include "scanhost/registration.h"
#include "scanhost/scan_engine.h"

namespace {

constexpr DWORD kStopWaitHint = 1000;
constexpr DWORD kLastStandardControl = 5;
constexpr unsigned kMostSecondsToEnd = 30;
// With the few that others have, the threads that scan wait for each other. One for each would take more memory.
constexpr int kMostHeaps = 32;
// Bytes. Without limits each heap would grow until it can hold the largest mail twice, and keep that.
constexpr int kLargestBlockInHeap = 1 << 20;
constexpr int kMostSpareRoomOfHeap = 1 << 20;
constexpr DWORD kTrimPeriod = 5000;  // milliseconds

// Never destroyed, since a signal can arrive at any moment.
sys::Event& StopRequest() {
  static sys::Event& event = *new sys::Event(true);
  return event;
}

void StopOnSignals() {
  StopRequest();
  struct sigaction action = {};
  action.sa_handler = [](int) { StopRequest().Set(); };
  action.sa_flags = SA_RESTART;
  sigaction(SIGTERM, &action, nullptr);
  sigaction(SIGINT, &action, nullptr);
}

template <class Class>
HRESULT CreateFinished(const IID& id, void** object) {
  const com::Ptr<Class> created = com::Make<Class>();
  const HRESULT result = created->FinalConstruct();
  return FAILED(result) ? result : created->QueryInterface(id, object);
}

// What clients find here. The scan engine exists before the first one comes; when it can't start, its requests tell
// why.
struct Offer {
  Offer(const GUID& application, com::LocalServer::Ending ending)
      : scan_engine_result(CreateFinished<CScanEngine>(IScanEngine::kId, scan_engine.OutVoid())),
        server(application, ending) {}

  com::Ptr<IScanEngine> scan_engine;
  const HRESULT scan_engine_result;
  const com::ClassObject scan_engine_class{CLSID_ScanEngine, [this](const IID& id, void** object) {
                                             return scan_engine ? scan_engine->QueryInterface(id, object)
                                                                : scan_engine_result;
                                           }};
  const com::ClassObject list_route_class{CLSID_ListRouteWrapper, CreateFinished<CListRouteWrapper>};
  com::LocalServer server;
};

}  // namespace

DWORD CScanHostModule::Start() {
  mallopt(M_ARENA_MAX, kMostHeaps);  // before there is a second thread
  mallopt(M_MMAP_THRESHOLD, kLargestBlockInHeap);
  mallopt(M_TOP_PAD, kMostSpareRoomOfHeap);
  sys::RegKey key;
  const DWORD error = key.Open(sys::RegRoot::kClassesRoot, ScanHostKeyPath());
  if (error != ERROR_SUCCESS) return error;
  StopOnSignals();
  run_as_service_ = place_ == GUID() && key.Text(kLocalService) && sys::WasStartedAsService();
  return run_as_service_ ? ServiceMain() : Run();
}

DWORD CScanHostModule::ServiceMain() {
  sys::Trace("scanhost: starting as service");
  service_ = std::make_unique<sys::ServiceHost>(kScanHostService, [this](DWORD control) {
    if (control == SERVICE_CONTROL_STOP) StopRequest().Set();
    if (control > kLastStandardControl) LogEvent("Bad service request");
  });
  if (!service_->is_valid()) {
    LogEvent("Handler not installed");
    return sys::LastError();
  }
  status_.exit_code = Run();
  Report(SERVICE_STOPPED);
  LogEvent("Service stopped");
  return status_.exit_code;
}

DWORD CScanHostModule::Run() {
  using Ending = com::LocalServer::Ending;
  auto offer = std::make_unique<Offer>(place_ == GUID() ? kScanHostApplication : place_,
                                       run_as_service_ ? Ending::kNever : Ending::kWithLastClient);
  LogEvent("Service started");
  Report(SERVICE_RUNNING);

  // What a burst of mail or a refresh has needed goes back to the system.
  while (!sys::WaitForAny({&StopRequest(), &offer->server.closed()}, kTrimPeriod)) {
    if (ActiveScan::HasOneEnded()) malloc_trim(0);
  }
  offer->server.Close();
  ActiveScan::RequestStop();
  status_.wait_hint = kStopWaitHint;
  Report(SERVICE_STOP_PENDING);
  const bool all_ended = ActiveScan::WaitForAll([this] {
    ++status_.check_point;
    sys::Trace(text::Format("scanhost: waithint[%ld]", status_.wait_hint));
    Report(SERVICE_STOP_PENDING);
  });
  if (all_ended) {
    alarm(kMostSecondsToEnd);  // the process then ends whatever else still runs, and the next one can start
    return ERROR_SUCCESS;
  }
  offer.release();  // scans still run in it; they end with the process
  return ERROR_TIMEOUT;
}

void CScanHostModule::Report(DWORD state) {
  status_.state = state;
  if (service_) service_->Report(status_);
}

void CScanHostModule::LogEvent(const char* text) const {
  if (run_as_service_) {
    syslog(LOG_DAEMON | LOG_INFO, "%s", text);
  } else {
    std::puts(text);
    std::fflush(stdout);
  }
}
