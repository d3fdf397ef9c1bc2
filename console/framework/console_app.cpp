/*
 * Sets up the settings, the log and the UI mutex that the console shares, and takes them down with
 * the last holder of the CConsoleApp. g_app is only a weak reference, so it keeps nothing alive,
 * and Get builds a new object once the former one is gone.
 */
#include "console/framework/console_app.h"

#include <atomic>

#include "console/common/failure.h"
#include "console/common/settings.h"
#include "platform/system/error.h"

namespace console {
namespace {

constexpr DWORD kNextTry = 1000;  // milliseconds

std::weak_ptr<CConsoleApp> g_app;

}  // namespace

std::shared_ptr<CConsoleApp> CConsoleApp::Get() {
  std::shared_ptr<CConsoleApp> app = g_app.lock();
  if (!app) g_app = app = std::make_shared<CConsoleApp>();
  return app;
}

bool CConsoleApp::is_running() {
  return !g_app.expired();
}

CConsoleApp::CConsoleApp() {
  // Emptied first, so that a second start in the same process keeps nothing of the previous one.
  // The module path has to be set before the refresh trigger takes its folder.
  CConsoleSettings& settings = g_consoleSettings = {};
  settings.SetModulePath();
  settings.LoadProductKey();
  settings.LoadLanguageResources();
  settings.ReadUserMode();
  settings.ReadExchangeMode();
  settings.InitLogging();
  settings.Log(kInfo, u"Logging Initialized");
  settings.LoadProductInfo();
  settings.m_refreshTrigger.init(settings.m_moduleFolder);

  ui_mutex_ = std::make_unique<sys::NamedMutex>(u"ORVELQLUIMTX");
  if (ui_mutex_->is_valid())
    settings.Log(kInfo, u"UI Mutex created");
  else
    settings.Log(kError, u"Failed to create ui mutex! GetLastError[%d]", sys::LastError());
}

void CConsoleApp::DoInTime(const char16_t* log_format, const std::function<void()>& work) {
  const std::optional<Failure> failure = FailureOf(work);
  if (!failure) return;
  g_consoleSettings.Log(kError, log_format, failure->code);
  // The callback needs its timer's id to remove it, but Add returns that only after the callback
  // is made; hence the shared, atomic place for it.
  const auto timer = std::make_shared<std::atomic<DWORD>>();
  *timer = timers_.Add(
      [=, this] {
        if (!FailureOf(work)) timers_.Remove(*timer);
      },
      kNextTry, kNextTry);
}

CConsoleApp::~CConsoleApp() {
  if (ui_mutex_->is_valid()) g_consoleSettings.Log(kInfo, u"UI Mutex closed");
  g_consoleSettings.m_refreshTrigger.uninit();
  g_consoleSettings.EndLogging();
}

}  // namespace console
