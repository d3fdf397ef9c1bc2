#include "pullsvc/service_module.h"

#include <cstdio>

#include "platform/system/clock.h"
#include "platform/system/error.h"
#include "platform/text/convert.h"
#include "pullsvc/debug_log.h"
#include "pullsvc/lookups.h"

namespace pullsvc {
namespace {

constexpr DWORD kRequestPeriod = 1000;
constexpr DWORD kRequested = 1;
constexpr char kNoTexts[] = "Error occured while initializing Vesk Module. Service will not start.";

// Moments that pass during a round are made up for by one.
class Period {
 public:
  explicit Period(LONG minutes) : length_(LONGLONG(minutes) * 60'000) {}

  bool IsOver() {
    const DWORD now = sys::TickCount();
    passed_ += now - std::exchange(last_look_, now);
    if (length_ <= 0 || passed_ < length_) return false;
    passed_ %= length_;
    return true;
  }

 private:
  const LONGLONG length_;
  LONGLONG passed_ = 0;
  DWORD last_look_ = sys::TickCount();
};

}  // namespace

int CServiceModule::Start() {
  const CPOP3DownLogger& monitor = service_.monitor;
  const std::u16string& name = service_.scheme.service_name();
  if (!monitor.has_texts()) {
    monitor.Log(text::FromUtf8(kNoTexts));
    DebugLog(kAlways, kNoTexts);
    return 1;
  }
  host_ = std::make_unique<sys::ServiceHost>(name, [this](DWORD control) { Handler(control); });
  if (!host_->is_valid()) {
    std::fputs(text::Format("Handler not installed: %S\n", sys::ErrorText(sys::LastError())).c_str(), stderr);
    return 1;
  }
  has_host_.Set();
  monitor.Log(monitor.Text(u"ids_log_start_service", name));
  Prepare();
  WriteEvent(u"ids_evtlog_started");
  Report(SERVICE_RUNNING);
  Run();
  WriteEvent(u"ids_evtlog_stopped");
  monitor.Log(monitor.Text(u"ids_log_service_stop", name));
  return 0;
}

void CServiceModule::Handler(DWORD control) {
  DebugLog(kInDebugMode, ">> Entered CServiceModule::Handler");
  if (control == SERVICE_CONTROL_STOP || control == SERVICE_CONTROL_SHUTDOWN) {
    DebugLog(kInDebugMode, "Before CServiceModule::Handler - SetServiceStatus()");
    Report(SERVICE_STOP_PENDING);
    DebugLog(kInDebugMode, "Before CServiceModule::Handler - Stop()");
    manager_.Stop();
  }
  DebugLog(kInDebugMode, ">> Exiting CServiceModule::Handler");
}

void CServiceModule::Prepare() {
  CDownConf& configuration = service_.configuration;
  if (const std::optional<std::string> error = configuration.ReadConfData(service_.scheme)) {
    service_.monitor.Log(text::FromUtf8(configuration.FilePath() + ": " + *error));
  }
  if (const std::optional<LONG> mode = GetExchangeMode()) {
    DebugLogF(kInDebugMode, "Exchange mode: %d", *mode);
  } else {
    DebugLog(kAlways, "CServiceMain::Run: can not read exchange mode");
  }
  service_.smtp.EmptyWorkFolder();
  ClearRequest(kDownloadNow);
  ClearRequest(kStopNow);
}

void CServiceModule::Run() {
  Period period(service_.configuration.check_period);
  TimerProc();
  while (!manager_.AttendVisits(kRequestPeriod)) {
    const bool is_due = period.IsOver();
    if (TakeRequest(kDownloadNow, "MustDownloadNow") || is_due) TimerProc();
    if (TakeRequest(kStopNow, "MustStopServiceNow")) manager_.Stop();
  }
  manager_.EndVisits();
}

void CServiceModule::TimerProc() {
  if (service_.configuration.pop_enabled) DebugLog(kInDebugMode, "TimerProc ");
  try {
    manager_.BeginRound();
  } catch (...) {
    LogException("CDownloadManager::Run");
  }
}

void CServiceModule::ClearRequest(const char16_t* name) const {
  const sys::RegKey requests = service_.scheme.ServiceKey();
  if (!requests.is_open()) {
    DebugLog(kAlways, "CServiceModule::Run: could not open QL registry key");
  } else if (requests.Number(name) != 0u && requests.SetNumber(name, 0) != ERROR_SUCCESS) {
    DebugLogF(kAlways, "CServiceModule::Run: could not write registry key %S", name);
  }
}

// A missing key was told at the start.
bool CServiceModule::TakeRequest(const char16_t* name, const char* function) const {
  const sys::RegKey requests = service_.scheme.ServiceKey();
  if (requests.Number(name) != kRequested) return false;
  if (requests.SetNumber(name, 0) != ERROR_SUCCESS) {
    DebugLogF(kAlways, "CServiceModule::%s: Could not write Fetchwell\\%S registry value", function, name);
  }
  return true;
}

void CServiceModule::Report(DWORD state) {
  sys::WaitFor(has_host_);
  host_->Report({.state = state});
}

void CServiceModule::WriteEvent(const char16_t* id) const {
  std::fputs((text::ToUtf8(service_.monitor.Text(id, service_.scheme.service_name())) + '\n').c_str(), stderr);
}

}  // namespace pullsvc
