// A training task's log, and steps whose failure is a line in it.
#pragma once

#include "common/log/component_log.h"
#include "platform/com/described.h"
#include "platform/text/convert.h"

namespace training {

using Log = logging::ComponentLog;

// The code of the _com_error that the step raises. The line takes that code and the reason.
template <class Step>
HRESULT Attempt(const Log& log, const std::string& failure_line, Step step) {
  try {
    step();
    return S_OK;
  } catch (const _com_error& error) {
    log.Error(failure_line.c_str(), error.Error(), text::ToAnsi(com::ReasonOf(error)));
    return error.Error();
  }
}

// As much of a text from a mail as a log needs.
inline std::u16string_view Shortened(std::u16string_view text) {
  return text.substr(0, 1000);
}

}  // namespace training
