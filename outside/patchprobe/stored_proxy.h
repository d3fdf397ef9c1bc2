// The proxy of the table proxy_settings, for net::Download. The library is `stored_proxy`.
#pragma once

#include "platform/net/download.h"

namespace patchprobe {

// Through a connection of its own. It fails with a _com_error.
net::Proxy ReadProxy();

}  // namespace patchprobe
