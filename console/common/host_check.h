// The test button of the pages whose filters ask the DNS.
#pragma once

#include "outside/hostcheck/hostcheck.h"
#include "platform/ui/control.h"

namespace console {

enum class HostCheckOutcome { kPassed, kFailed, kNoSettings, kTimedOut, kNoThread };

// Tries the stored settings for at most 15 seconds, during which the button is off, and tells the person how it went.
// The outcome is for the page's log.
HostCheckOutcome RunHostCheck(hostcheck::Kind kind, ui::Control& button);

}  // namespace console
