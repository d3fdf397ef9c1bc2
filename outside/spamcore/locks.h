// The named locks, as the library itself takes them.
#pragma once

#include <string>

#include "outside/spamcore/spamcore.h"

namespace Spamcore {

// The name is UTF-8. Throws a Failure.
LockHandle TakeLock(const std::string& name);

}  // namespace Spamcore
