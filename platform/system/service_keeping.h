// For whoever keeps the installation's services running, and ends them.
#pragma once

#include "platform/system/service.h"

namespace sys {

// Those whose start type is automatic; each stands behind those that it needs.
PLATFORM_API std::vector<std::u16string> AutomaticServices();

// Whether it has stopped without being asked to: it was killed, or has ended with an exit code or by an exception.
PLATFORM_API bool HasServiceDied(std::u16string_view name);

// Unlike a control it never waits. False when the service doesn't run, or under an account that this one may not
// signal.
PLATFORM_API bool SignalService(std::u16string_view name, int signal);

}  // namespace sys
