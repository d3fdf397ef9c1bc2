// The start and the end of the console library. It runs as long as one of its objects exists, so that merely loading
// it, as setup does, opens no log.
#pragma once

#include <functional>
#include <memory>

#include "platform/system/named_mutex.h"
#include "platform/system/threads.h"

namespace console {

class CConsoleApp {
 public:
  static std::shared_ptr<CConsoleApp> Get();
  static bool is_running();

  CConsoleApp();  // fills g_consoleSettings
  ~CConsoleApp();

  // At once, and as long as that fails again and again on another thread, until the console ends. The format takes the
  // code of the first failure.
  void DoInTime(const char16_t* log_format, const std::function<void()>& work);

 private:
  std::unique_ptr<sys::NamedMutex> ui_mutex_;  // only tells others that a console is open
  sys::TimerQueue timers_;
};

}  // namespace console
