#include "jobs/jobsvc/service.h"

#include <mutex>

#include "jobs/jobslib/settings.h"
#include "jobs/jobsvc/service_thread.h"
#include "platform/com/error.h"
#include "platform/system/service.h"

namespace jobs {
namespace {

struct OwnControl {
  DWORD code;
  const char* name;
  Request request;
};
constexpr OwnControl kOwnControls[] = {
    {SERVICE_CONTROL_DOWNLOAD, "DOWNLOAD", SVC_EV_TRXDOWN},
    {SERVICE_CONTROL_UPLOAD, "UPLOAD", SVC_EV_TRXUP},
    {SERVICE_CONTROL_REFRESH, "REFRESH", SVC_EV_REFRESH},
    {SERVICE_CONTROL_MERGE, "MERGE", SVC_EV_MERGE},
};

class Service {
 public:
  DWORD Run() {
    if (const DWORD error = Start()) return error;
    thread_->Join();
    Finish(ERROR_SUCCESS);
    return ERROR_SUCCESS;
  }

 private:
  DWORD Start();
  void Finish(DWORD error);
  void CtrlHandler(DWORD control);
  void NotifySCM(DWORD state) { host_->Report({.state = state_ = state}); }
  void LogControl(const char* name) const {
    log_.Info("QLS_TransferService_CtrlHandler - processing SERVICE_CONTROL_%s..", name);
  }

  const BannerLog log_{"jobsvc", "jobsvc", "Orvel Quillon Transfer Service"};
  std::recursive_mutex state_lock_;
  DWORD state_ = SERVICE_START_PENDING;
  std::optional<ServiceThread> thread_;  // there while the service runs or is paused
  std::optional<sys::ServiceHost> host_;
};

// A stop that comes meanwhile waits for the lock, so it is not cleared with the events.
DWORD Service::Start() {
  const std::lock_guard lock(state_lock_);
  const auto handler = [this](DWORD control) { CtrlHandler(control); };
  if (!host_.emplace(kService, handler).is_valid()) {
    const DWORD error = sys::LastError();
    log_.Error("QLS_TransferService_Main - RegisterServiceCtrlHandler...failed! GetLastError[%d]", error);
    return error;
  }
  const HRESULT result = com::Guard([&] { return thread_.emplace(log_, handler), S_OK; });
  if (FAILED(result)) {
    const DWORD error = HRESULT_FROM_WIN32(WORD(result)) == result ? DWORD(WORD(result)) : ERROR_GEN_FAILURE;
    log_.Error("QLS_TransferService_Main - Starting service thread...failed! GetLastError[%d]", error);
    Finish(error);
    return error;
  }
  NotifySCM(SERVICE_RUNNING);
  return ERROR_SUCCESS;
}

void Service::Finish(DWORD error) {
  const std::lock_guard lock(state_lock_);
  thread_.reset();
  host_->Report({.state = state_ = SERVICE_STOPPED, .exit_code = error});
}

void Service::CtrlHandler(DWORD control) {
  const std::lock_guard lock(state_lock_);
  if (state_ != SERVICE_RUNNING && state_ != SERVICE_PAUSED) return;
  if (control == SERVICE_CONTROL_STOP || control == SERVICE_CONTROL_SHUTDOWN) {
    LogControl("SHUTDOWN/STOP");
    host_->Report({.state = state_ = SERVICE_STOP_PENDING, .check_point = 1, .wait_hint = 5000});
    thread_->Signal(SVC_EV_STOP);
  } else if (control == SERVICE_CONTROL_PAUSE) {
    LogControl("PAUSE");
    thread_->Pause();
    NotifySCM(SERVICE_PAUSED);
  } else if (control == SERVICE_CONTROL_CONTINUE) {
    LogControl("CONTINUE");
    thread_->Continue();
    NotifySCM(SERVICE_RUNNING);
  } else if (const auto own = std::ranges::find(kOwnControls, control, &OwnControl::code);
             own != std::end(kOwnControls)) {
    LogControl(own->name);
    thread_->Signal(own->request);
    log_.Info("QLS_TransferService_CtrlHandler - signalling hWaitEvents[%s] (0x%X) done", NameOf(own->request),
              own->request);
  }
}

}  // namespace

DWORD QLS_TransferService_Main() {
  return Service().Run();
}

}  // namespace jobs
