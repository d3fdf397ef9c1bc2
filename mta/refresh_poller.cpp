/*
 * Keeps a copy of the registry's refresh counter in an atomic, so that readers on other threads
 * get it without registry access. initPolling finds the product key through the ini file, opens
 * the log, opens the settings key and takes a first reading; only when all that has worked does
 * the timer start, which calls Poll from then on. Poll uses the log and the settings key, so both
 * have to outlive the timer.
 */
#include "mta/refresh_poller.h"

#include <signal.h>
#include <unistd.h>

#include "mta/registry_value.h"
#include "platform/system/error.h"
#include "platform/system/ini_file.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/text/convert.h"

namespace {

// In milliseconds.
constexpr DWORD kPeriod = 10'000;
constexpr DWORD kLogSize = 0x280000;
constexpr char16_t kCounter[] = u"refresh";

}  // namespace

CPoll_CtxRefresh::~CPoll_CtxRefresh() {
  // The timer has to end before the log is closed, since Poll writes to it.
  uninitPolling();
  if (log_) LogClose(log_);
}

HRESULT CPoll_CtxRefresh::initPolling(const std::string& product_folder) {
  const std::string ini = sys::JoinPath(product_folder, sys::kRegistryKeyFile);
  // Without an entry in the ini file the path becomes "FAILED\config", and opening that key is
  // what then fails.
  const std::u16string product_key = text::FromUtf8(sys::ReadIniValue(ini, "registrykey", "usekey").value_or("FAILED"));
  sys::RegKey config;
  if (config.Open(sys::RegRoot::kLocalMachine, product_key + u"\\config") != ERROR_SUCCESS) return E_FAIL;
  if (!OpenLog(product_folder, config.Number(u"debug").value_or(1))) return E_FAIL;
  Trace("initPolling");
  Trace("%s", product_folder);

  const std::u16string path = product_key + u"\\Engines\\ENGCFG";
  if (const DWORD error = settings_.Open(sys::RegRoot::kLocalMachine, path); error != ERROR_SUCCESS) {
    Error("Failed to open ENGCFG key[%S],WinErr[%lu]", path, error);
    return E_FAIL;
  }
  const std::optional<DWORD> counter = ReadCounter();
  if (!counter) {
    Error("Failed reading refresh value in [%S],GetLastError[%lu]", path, ReadError(settings_, kCounter));
    return E_FAIL;
  }
  refresh_ = *counter;
  starting_thread_ = gettid();
  timers_ = std::make_unique<sys::TimerQueue>();
  timers_->Add([this] { Poll(); }, kPeriod, kPeriod);
  return S_OK;
}

void CPoll_CtxRefresh::uninitPolling() {
  timers_.reset();
}

bool CPoll_CtxRefresh::OpenLog(const std::string& product_folder, DWORD level) {
  if (!LogInitA(&log_, "%Source; %CSV Log Name; %Output Type; %Log Level; %Product Directory; %Locking; %CSV Limit",
                "MTAPOLL", "MTA_Poller", kLogToFile, level, product_folder, 2, kLogSize)) {
    log_ = nullptr;
    return false;
  }
  LogSetLevel(log_, level);
  return true;
}

std::optional<DWORD> CPoll_CtxRefresh::ReadCounter() {
  const std::optional<DWORD> counter = settings_.Number(kCounter);
  if (counter) Trace("refresh[%lu]", *counter);
  return counter;
}

void CPoll_CtxRefresh::Poll() {
  Trace("polling...");
  // Signal 0 is not delivered; it only tests whether the thread still exists. The answer goes to
  // the log and does not stop the polling.
  const bool is_running = tgkill(getpid(), starting_thread_, 0) == 0;
  if (!is_running) Trace("Init thread [0x%X] exit code [%lu].", starting_thread_, 0);
  if (const std::optional<DWORD> counter = ReadCounter()) {
    refresh_ = *counter;
  } else {
    // The last good counter stays, so a failed reading does not look like changed settings.
    Error("Failed reading refresh value");
  }
}
