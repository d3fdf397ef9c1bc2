// The rules by which the suite's databases compare text. Whoever opens one of them through SQLite itself calls this
// right after opening it: an index over text that was filled by other rules cannot be searched by these.
#pragma once

#include <string_view>

#include "platform/text/types.h"

struct sqlite3;

namespace ado {

// NOCASE compares as text::CompareNoCase does, and LIKE knows "%", "_", "[set]" and "[!set]", without regard to case.
PLATFORM_API void AddTextRules(sqlite3* database);

// What NOCASE is made of: text::CompareNoCase for UTF-8.
int CompareUtf8NoCase(std::string_view a, std::string_view b);

}  // namespace ado
