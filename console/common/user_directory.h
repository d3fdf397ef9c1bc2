// The users of the mail server, for showing a stored identifier to a person.
#pragma once

#include <string>

#include "outside/userlocator/userlocator.h"

namespace console {

// The root node opens it, and empties it at its end. Null when the installation names no source of users.
extern com::Ptr<IORVELDB> g_spUserDirectory;

// A failure is logged, and that of the directory itself also shown.
HRESULT OpenUserDirectory();

// `shown` becomes the user's address, else his name, else the identifier itself; the last is a failure. A directory is
// asked over the network: call it on a worker, or in ui::Loop::Await.
HRESULT LookupUserMail(IUnknown* directory, const std::u16string& id, std::u16string* shown);

}  // namespace console
