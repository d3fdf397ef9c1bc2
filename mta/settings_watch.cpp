/*
 * Starts polling for one product folder and writes what happens to a log. The product key found
 * for the folder leads to the configured log level, then the log is opened, and only then is the
 * poller set up and started. The polling callback and the poller's error lines share log_, so it
 * has to be open before the first of them and stay open until polling has ended.
 */
#include "mta/settings_watch.h"

#include <signal.h>
#include <unistd.h>

#include "platform/system/error.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/system/product_key.h"
#include "platform/text/convert.h"

constexpr DWORD kLogSize = 0x280000;

SettingsWatch::SettingsWatch()
    : poller_([this](const std::u16string& line) { LogWriteA(log_, kLogError, 1, nullptr, 0, "%S", line); }) {}

SettingsWatch::~SettingsWatch() {
  // Comes first because the callback writes to log_, which is closed next.
  uninitPolling();
  if (log_) LogClose(log_);
}

HRESULT SettingsWatch::initPolling(const std::string& product_folder) {
  const std::u16string product_key = sys::ProductKey(product_folder);
  if (product_key.empty()) return E_FAIL;
  sys::RegKey config;
  if (config.Open(sys::RegRoot::kLocalMachine, product_key + u"\\config") != ERROR_SUCCESS) return E_FAIL;
  if (!OpenLog(product_folder, config.Number(u"debug").value_or(1))) return E_FAIL;
  Trace("initPolling");
  Trace("%s", product_folder);

  if (!poller_.initPolling(product_key)) return E_FAIL;
  Trace("refresh[%lu]", refresh());
  poller_.Start([this, starting_thread = gettid()](DWORD) {
    Trace("polling...");
    // Signal 0 is not delivered; it only asks whether the thread still exists.
    if (tgkill(getpid(), starting_thread, 0) != 0) Trace("Init thread [0x%X] exit code [%lu].", starting_thread, 0);
    Trace("refresh[%lu]", refresh());
  });
  return S_OK;
}

bool SettingsWatch::OpenLog(const std::string& product_folder, DWORD level) {
  if (!LogInitA(&log_, "%Source; %CSV Log Name; %Output Type; %Log Level; %Product Directory; %Locking; %CSV Limit",
                "MTAPOLL", "MTA_Poller", kLogToFile, level, product_folder, 2, kLogSize)) {
    // Keeps the destructor from closing a log that was never opened.
    log_ = nullptr;
    return false;
  }
  LogSetLevel(log_, level);
  return true;
}
