// Objects of classes that other processes serve.
#pragma once

#include <string>

#include "platform/com/unknown.h"

namespace com {

// REGDB_E_CLASSNOTREG for a class without a local server.
HRESULT CreateInLocalServer(const GUID& place, const CLSID& id, const IID& interface_id, void** object);

// The socket on which the application's process listens, or the one with that place.
std::string ServerSocketPath(const GUID& application);

}  // namespace com
