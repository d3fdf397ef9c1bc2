// The quarantine store: one SQLite file, quarantine.edb, with all mails in it. It lies in the folder that config.mdb
// names, beside a folder Logs; whoever moves the two moves the store.
#pragma once

#include "outside/scanfw/request.h"

namespace scanfw {

// The mail is on the disk when it returns; a failure is an exception. A missing store is made.
void PutIntoQuarantine(const Request& request, IStream* mail);

}  // namespace scanfw
