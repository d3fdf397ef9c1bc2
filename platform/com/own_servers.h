// A server runs with the account and the confinement of whoever has started it. A process that needs these to be its
// own shares its servers with others, but does not use theirs.
#pragma once

#include "platform/text/types.h"

namespace com {

// From now on this process starts a server also when one runs that it has not started. The new one takes all new
// clients; the other ends with its last one, or is stopped if it is a service.
PLATFORM_API void UseOnlyOwnServers();

}  // namespace com
