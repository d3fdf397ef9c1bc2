// Restarts the mail server, which reads its chains of filters and its bindings only when it starts.
#pragma once

#include "platform/text/types.h"

// The service as which ./quillon serve reports, and the control on which it stops in order and starts again.
constexpr char16_t kMailService[] = u"SMTPSVC";
constexpr DWORD kRestartControl = 200;

// What the mail server is called when it is to be restarted.
constexpr char16_t kMailServiceHost[] = u"IISADMIN";

// Returns when it runs again, which takes some seconds: with 0, or else with an error number. ERROR_SERVICE_NOT_ACTIVE
// says that it was not running, and is not started; ERROR_SERVICE_REQUEST_TIMEOUT that it has not come back.
DWORD SVCDoRestart(const char16_t* service);
