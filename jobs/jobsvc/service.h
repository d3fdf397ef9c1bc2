// The transfer service as the system sees it: its states and its controls.
#pragma once

#include "platform/text/types.h"

namespace jobs {

// Returns when the service has been stopped, or with the error that has kept it from starting.
DWORD QLS_TransferService_Main();

}  // namespace jobs
