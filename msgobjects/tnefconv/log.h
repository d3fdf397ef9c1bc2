// The library's log, shared by all converters of the process and opened by the first.
#pragma once

#include "common/log/component_log.h"
#include "platform/com/error.h"

namespace tnefconv {

const logging::ComponentLog& Log();

void LogSeparator();

// "Creating PACKITEM...SUCCESS" or "Creating PACKITEM...FAILED"; another text for a failure may show the code.
void LogOutcome(const char* step, HRESULT result, const char* failure = "FAILED");

// Runs a step of the work between two lines, the first of which only names it.
template <class Run>
auto Step(const char* step, const char* failure, Run run) {
  Log().Info("%s", step);
  try {
    if constexpr (std::is_void_v<decltype(run())>) {
      run();
      LogOutcome(step, S_OK);
    } else {
      auto result = run();
      LogOutcome(step, S_OK);
      return result;
    }
  } catch (const _com_error& error) {
    LogOutcome(step, error.Error(), failure);
    throw;
  }
}

}  // namespace tnefconv
