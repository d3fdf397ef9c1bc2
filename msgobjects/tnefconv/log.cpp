/*
 * Writes the TNEFCONV log, including the outcome lines of Step.
 */
#include "msgobjects/tnefconv/log.h"

#include "common/log/library_log.h"

namespace tnefconv {

const logging::ComponentLog& Log() {
  // Static, because a template argument must refer to an object with static storage.
  static constexpr char kName[] = "TNEFCONV";
  return logging::LibraryLog<kName>();
}

void LogSeparator() {
  Log().Info("--------------------------------------------------------");
}

void LogOutcome(const char* step, HRESULT result, const char* failure) {
  // With "FAILED [0x%X]", E_FAIL ends the line in "FAILED [0x80004005]".
  if (FAILED(result))
    Log().Error("%s...%s", step, text::Format(failure, result));
  else
    Log().Info("%s...SUCCESS", step);
}

}  // namespace tnefconv
