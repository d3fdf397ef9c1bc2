// Ending the process that serves a class when it doesn't answer any more. The calls that wait for it then fail as they
// do when it dies, and the next object starts a new one.
#pragma once

#include <string_view>

#include "platform/com/unknown.h"

namespace com {

// False when none runs, or this account may not end it. `notice` is a sentence for people that says so, and why. The
// place is that of com::CreateInServer.
PLATFORM_API bool EndLocalServer(const CLSID& id, std::string_view notice, const GUID& place = {});

// Who gets the notices of this process, from any thread.
PLATFORM_API void TellOfEndedServers(void (*listener)(std::string_view notice));

}  // namespace com
