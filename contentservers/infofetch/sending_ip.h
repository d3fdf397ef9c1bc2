// The address that a Received line names for the server it tells of.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "contentservers/infofetch/log.h"

namespace infofetch {

// `line` is in small letters. Nothing when it names no address; "" when what stands in square brackets is none, since
// there was a server all the same.
std::optional<std::string> FindSendingIP(std::string_view line, const Log& log);

}  // namespace infofetch
