// INI files: sections and keys without regard to case, blanks around key and value and one pair of quotes dropped.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "platform/text/types.h"

namespace sys {

// Nothing for a missing file, section or key; a key that is present and empty gives an empty text.
PLATFORM_API std::optional<std::string> ReadIniValue(const std::string& path, std::string_view section,
                                                     std::string_view key);

// These keep all other lines, comments too, and replace the file whole. Writing creates a missing file.
PLATFORM_API bool WriteIniValue(const std::string& path, std::string_view section, std::string_view key,
                                std::string_view value);
PLATFORM_API bool DeleteIniValue(const std::string& path, std::string_view section, std::string_view key);
PLATFORM_API bool DeleteIniSection(const std::string& path, std::string_view section);

}  // namespace sys
