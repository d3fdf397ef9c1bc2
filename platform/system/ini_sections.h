// The sections of an INI file, for a reader who does not know their names. platform/system/ini_file.h has the rest.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "platform/text/types.h"

namespace sys {

// In their order. Nothing when the file cannot be read.
PLATFORM_API std::optional<std::vector<std::string>> ReadIniSections(const std::string& path);

}  // namespace sys
