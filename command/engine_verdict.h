// The engine's own words about a mail, as it writes them for the monitor.
#pragma once

#include <string>

#include "mta/mta.h"

// Such as "Blocked as spam by Header Checking"; empty when there is no such line: the monitor is off, or this engine
// has seen the Message-ID before.
std::string FindVerdict(EngineId source, const std::string& unique_email_id);
