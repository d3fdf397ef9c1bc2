// Whoever has a mailbox here and is none of the users gets no mail once the recipient check decides. The person is
// asked before, and may add them to the suite's own list.
#pragma once

#include <string>
#include <vector>

#include "outside/userlocator/userlocator.h"

namespace console {

// The check lets all mail pass while the own list is empty, and begins with the first of `users`. False when these are
// not to be stored.
bool AgreesToFirstUsers(const std::vector<std::u16string>& users);

// False when the check is not to be switched on, with this directory or, for null, the own list. A directory that does
// not answer refuses no mail.
bool AgreesToRefusals(const com::Ptr<IORVELDB>& directory);

}  // namespace console
