// The test button of the pages whose filters ask the DNS.
#pragma once

#include "outside/hostcheck/hostcheck.h"
#include "platform/ui/control.h"

namespace console {

enum class HostCheckOutcome { kPassed, kFailed, kNoSettings, kTimedOut, kNoThread };

// Tries the stored settings for at most 15 seconds, during which the button is off, and tells the person how it went
// and which server was asked. It writes the log lines of the page that the kind belongs to.
HostCheckOutcome RunHostCheck(hostcheck::Kind kind, ui::Control& button);

}  // namespace console
