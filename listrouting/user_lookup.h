// The users of the mail server, who stand behind addresses of the old Exchange form.
#pragma once

#include "common/context/module_context.h"
#include "outside/userlocator/userlocator.h"

namespace listroute {

// What fails raises a _com_error.
com::Ptr<IUserLookups> OpenUserLookups(context::CModuleContext* module);
bool IsDirectoryNamed();  // without one every look-up fails; true where that cannot be told
// A text about a user, such as "mail"; empty when he has none.
std::u16string ReadUser(IUserEntry* user, const char16_t* property);

}  // namespace listroute
