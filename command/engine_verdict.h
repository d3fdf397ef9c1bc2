// The engine's own words about a mail, as it writes them for the monitor.
#pragma once

#include <optional>
#include <string>

#include "mta/mta.h"

struct EngineVerdict {
  bool has_found_nothing = false;
  std::string text;  // such as "blocked as spam by Header Checking"
};

// Nothing when there is no such line: the monitor is off, or this engine has seen the Message-ID before.
std::optional<EngineVerdict> FindVerdict(EngineId source, const std::string& unique_email_id);
