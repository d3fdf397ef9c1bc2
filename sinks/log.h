// The log of a sink library, which all its sink objects share. While there is none, lines are dropped.
#pragma once

#include "common/context/line_log.h"

namespace sinks {

LineLog& TheLog();

enum class Line { kError, kWarning, kInfo, kNote, kDebugError, kDebugNote };

// Notes are information that is always written; the last two kinds are only written when the log has everything.
template <class... T>
void Log(Line line, std::u16string_view format, const T&... values) {
  switch (line) {
    case Line::kDebugError:
      if (!TheLog().LogsLevel(3)) return;
      [[fallthrough]];
    case Line::kError:
      return TheLog().Write(kLogError, 1, format, values...);
    case Line::kWarning:
      return TheLog().Write(kLogWarning, 2, format, values...);
    case Line::kInfo:
      return TheLog().Write(kLogInfo, 3, format, values...);
    case Line::kDebugNote:
      if (!TheLog().LogsLevel(3)) return;
      [[fallthrough]];
    case Line::kNote:
      return TheLog().Write(kLogInfo, 1, format, values...);
  }
}
template <class... T>
void LogError(std::u16string_view format, const T&... values) {
  Log(Line::kError, format, values...);
}
template <class... T>
void LogWarning(std::u16string_view format, const T&... values) {
  Log(Line::kWarning, format, values...);
}
template <class... T>
void LogInfo(std::u16string_view format, const T&... values) {
  Log(Line::kInfo, format, values...);
}

}  // namespace sinks
