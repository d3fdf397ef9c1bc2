#include "msgobjects/tnefconv/log.h"

namespace tnefconv {

const logging::ComponentLog& Log() {
  static const logging::ComponentLog log("TNEFCONV");
  return log;
}

void LogSeparator() {
  Log().Info("--------------------------------------------------------");
}

void LogOutcome(const char* step, HRESULT result, const char* failure) {
  if (FAILED(result))
    Log().Error("%s...%s", step, text::Format(failure, result));
  else
    Log().Info("%s...SUCCESS", step);
}

}  // namespace tnefconv
