// What the action handler tells developers: debugger output, apart from the engine's log.
#pragma once

#include "platform/system/trace.h"
#include "platform/text/format.h"

namespace ACTIONSLIB {

template <class... T>
void DebugTrace(std::u16string_view format, const T&... values) {
  char16_t line[1024];
  sys::Trace(std::u16string_view(line, text::FormatTo(line, std::size(line), format, values...)));
}

}  // namespace ACTIONSLIB
