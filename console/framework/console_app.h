// The start and the end of the console library. It runs as long as one of its objects exists, so that merely loading
// it, as setup does, opens no log.
#pragma once

#include <memory>

#include "platform/system/named_mutex.h"

namespace console {

class CConsoleApp {
 public:
  static std::shared_ptr<CConsoleApp> Get();
  static bool is_running();

  CConsoleApp();  // fills g_consoleSettings
  ~CConsoleApp();

 private:
  std::unique_ptr<sys::NamedMutex> ui_mutex_;  // only tells others that a console is open
};

}  // namespace console
