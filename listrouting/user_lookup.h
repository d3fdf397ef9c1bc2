// The users of the mail server, who stand behind addresses of the old Exchange form.
#pragma once

#include "common/context/module_context.h"
#include "outside/userlocator/userlocator.h"

namespace listroute {

// Empty when there is no user lookup; the log tells why.
com::Ptr<IUserLookups> OpenUserLookups(context::CModuleContext* module);

// A text about a user, such as "mail". A user who cannot be read raises a _com_error.
std::u16string ReadUser(IUserEntry* user, const char16_t* property);

}  // namespace listroute
