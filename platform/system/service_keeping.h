// For whoever keeps the installation's services running, and ends them.
#pragma once

#include "platform/system/named_mutex.h"
#include "platform/system/service.h"

namespace sys {

// Those whose start type is automatic; each stands behind those that it needs.
PLATFORM_API std::vector<std::u16string> AutomaticServices();

// Whether it has stopped without being asked to: it was killed, or has ended with an exit code or by an exception.
PLATFORM_API bool HasServiceDied(std::u16string_view name);

// Held by the thread that stops a service for some work. When the break ends, also by a kill, the keeper starts the
// service again: so it comes back under the keeper's account, and not under that of whoever did the work.
class PLATFORM_API ServiceBreak {
 public:
  explicit ServiceBreak(std::u16string_view name);

 private:
  NamedMutex held_;
};
PLATFORM_API bool IsServiceBreakOver(std::u16string_view name);  // and the service has not started since

// Unlike a control it never waits. False when the service doesn't run, or under an account that this one may not
// signal.
PLATFORM_API bool SignalService(std::u16string_view name, int signal);

// For a process that ends while it waits for a service, or for a server of classes, that it has launched: nobody else
// knows of that one yet. It launches none any more: whoever asks for one, or waits for it, does so until the end.
PLATFORM_API void KillWhatIsStarting();

// Whether something that this process has launched still runs. A server of classes goes on for a moment after it has
// lost its last client.
PLATFORM_API bool HasRunningLaunches();

}  // namespace sys
