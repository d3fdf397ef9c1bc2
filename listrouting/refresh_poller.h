// Watches the counter that the console and the jobs change when settings changed, and has the lists read anew.
#pragma once

#include <functional>
#include <memory>

#include "common/context/module_context.h"
#include "platform/system/registry.h"
#include "platform/system/threads.h"

namespace listroute {

class CPoll_CtxRefresh {
 public:
  // `refresh` returns false when it has to be tried again.
  CPoll_CtxRefresh(context::CModuleContext* module, std::function<bool()> refresh)
      : module_(*module), refresh_(std::move(refresh)) {}

  // Runs `first_refresh` at once, and then looks at the counter every ten seconds, as long as the object exists.
  // Without a counter there is nothing to look at.
  void Start(const std::function<bool()>& first_refresh);

 private:
  bool OpenCounter();
  void Poll();

  context::CModuleContext& module_;
  const std::function<bool()> refresh_;
  sys::RegKey settings_;
  DWORD last_value_ = 0;
  bool is_refreshed_ = false;
  std::unique_ptr<sys::TimerQueue> timers_;  // ends first, and waits for a call that is running
};

}  // namespace listroute
