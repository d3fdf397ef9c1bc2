// The library's own debug log, open from the moment it is loaded. Without one the library works in silence.
#pragma once

#include "platform/text/format.h"

namespace msgtools {

void LogLine(const char* line);

constexpr size_t kLongestLine = 1024;  // with its final zero

template <class... T>
void Log(const char* format, const T&... values) {
  char line[kLongestLine];
  text::FormatTo(line, sizeof line, format, values...);
  LogLine(line);
}

}  // namespace msgtools
