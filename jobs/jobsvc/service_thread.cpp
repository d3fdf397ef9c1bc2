#include "jobs/jobsvc/service_thread.h"

#include "jobs/jobslib/settings.h"
#include "platform/com/error.h"

namespace jobs {
namespace {

constexpr struct {
  const char* name;
  const char16_t* event;
} kEvents[kRequests] = {
    {"SVC_EV_STOP", u"ORVEL_QLTRXSVC_EV_STOPSVCTHRD"}, {"SVC_EV_TRXUP", u"ORVEL_QLTRXSVC_EV_UPLOAD"},
    {"SVC_EV_TRXDOWN", u"ORVEL_QLTRXSVC_EV_DOWNLOAD"}, {"SVC_EV_MERGE", u"ORVEL_QLTRXSVC_EV_MERGE"},
    {"SVC_EV_REFRESH", u"ORVEL_QLTRXSVC_EV_REFRESH"},
};
constexpr const char* kManagerNames[kChains] = {"UpMgr", "DownMgr", "MergeMgr"};

std::optional<CSvcParameters> ReadSettings() {
  CSvcParameters settings;
  return settings.Initialize(true) ? std::optional(settings) : std::nullopt;
}

}  // namespace

const char* NameOf(Request request) {
  return kEvents[request].name;
}

ServiceThread::ServiceThread(const BannerLog& log, std::function<void(DWORD)> control)
    : log_(log),
      control_(std::move(control)),
      timers_(log),
      managers_{Manager(UploadJobMgrFactory(), JobManagerDestruction),
                Manager(DownloadJobMgrFactory(), JobManagerDestruction),
                Manager(MergeJobMgrFactory(), JobManagerDestruction)} {
  InitWaitEvents();
  ArmTimers();
  // Not at a low priority: the chains' threads would inherit it, and they hold locks for which mail waits.
  thread_.emplace([this] { Run(); });
}

// Another process may hold an event that was set for an earlier run of the service.
void ServiceThread::InitWaitEvents() {
  for (size_t i = 0; i < kRequests; ++i) {
    requests_[i] = sys::NamedEvent::Create(kEvents[i].event, true);
    if (const DWORD error = sys::LastError(); !requests_[i]) {
      log_.Error("InitWaitEvents - Creating hWaitEvents[%s]...failed! GetLastError[%d]", kEvents[i].name, error);
      throw _com_error(HRESULT_FROM_WIN32(error));
    }
    requests_[i]->Reset();
    log_.Info("InitWaitEvents - Creating hWaitEvents[%s]...done (0x%X)", kEvents[i].name, requests_[i].get());
  }
}

void ServiceThread::Run() {
  log_.Info("QLS_TransferService_Thread >>");
  std::vector<sys::Waitable*> waits;
  for (const auto& request : requests_) waits.push_back(request.get());
  for (const Chain chain : {kUpload, kDownload, kMerge}) waits.push_back(&timers_.due(chain));

  for (;;) {
    const std::optional<size_t> signalled = sys::WaitForAny(waits);
    if (sys::WaitForAny({waits[SVC_EV_STOP], &may_work_}) == 0u) break;
    if (!signalled || *signalled == SVC_EV_STOP) continue;
    if (*signalled >= kRequests) {
      OnTimer(Chain(*signalled - kRequests));
    } else {
      requests_[*signalled]->Reset();
      *signalled == SVC_EV_REFRESH ? ArmTimers() : StartChain(Chain(*signalled - SVC_EV_TRXUP));
    }
  }
  for (const Manager& manager : managers_) manager->Stop();
  log_.Info("QLS_TransferService_Thread <<");
}

void ServiceThread::ArmTimers() {
  if (const std::optional<CSvcParameters> settings = ReadSettings()) return timers_.Arm(*settings);
  timers_.TryAgain([this] { Signal(SVC_EV_REFRESH); });
  log_.Error("ResetWaitEvents - Error: unable to initialise parameters from database! Cannot set timer events!");
}

void ServiceThread::StartChain(Chain chain) {
  for (const Chain other : {kUpload, kDownload, kMerge}) {
    if (other == chain || !managers_[other]->IsRunning()) continue;
    return log_.Info("QLS_TransferService_Thread - %s running: %s cannot start", kManagerNames[other],
                     kManagerNames[chain]);
  }
  log_.Info("QLS_TransferService_Thread - %s starting", kManagerNames[chain]);
  managers_[chain]->Start();
}

void ServiceThread::OnTimer(Chain chain) {
  timers_.due(chain).Reset();
  if (chain == kMerge) return control_(SERVICE_CONTROL_MERGE);
  const bool is_upload = chain == kUpload;
  const std::optional<CSvcParameters> settings = ReadSettings();
  if (!settings) {
    timers_.TryAgain([this, chain] { timers_.due(chain).Set(); });
    return log_.Error("QLS_TransferService_Thread - unable to check auto trx setting from db, %s not starting!",
                      is_upload ? "upload" : "download");
  }
  log_.Info("QLS_TransferService_Thread - auto trx %s", settings->autotrx_enabled ? "enabled" : "disabled");
  if (!settings->autotrx_enabled) return;
  log_.Info("QLS_TransferService_Thread - signalling CtrlHandler with SERVICE_CONTROL_%s",
            is_upload ? "UPLOAD" : "DOWNLOAD");
  control_(is_upload ? SERVICE_CONTROL_UPLOAD : SERVICE_CONTROL_DOWNLOAD);
}

}  // namespace jobs
