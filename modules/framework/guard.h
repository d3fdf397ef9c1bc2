// Where a module's exceptions end: in its exported functions, on its threads, and at steps that it can do without.
#pragma once

#include "modules/framework/exception.h"
#include "modules/framework/module_logger.h"
#include "platform/com/error.h"

namespace framework {

inline void LogComError(const CModuleLogger& log, const char16_t* function, const _com_error& error,
                        int line = __builtin_LINE()) {
  log.WriteErrorF(u"_com_error exception caught in %s:%d -> '%s' (0x%X)", function, line, error.ErrorMessage(),
                  error.Error());
}

// Runs a step of the function that is named. The result is S_OK or the code of what it threw, which the log then tells.
template <class Step>
HRESULT Guard(const CModuleLogger& log, const char16_t* function, Step step, int line = __builtin_LINE()) {
  try {
    step();
    return S_OK;
  } catch (const HResultException& error) {
    log.WriteErrorF(u"[%s:%d] '%s' [HR: 0x%08lX]", error.function(), error.line(), error.text(), error.code());
    return error.code();
  } catch (const Exception& error) {
    log.WriteErrorF(u"[%s:%d] '%s'", error.function(), error.line(), error.text());
  } catch (const _com_error& error) {
    LogComError(log, function, error, line);
    return error.Error();
  } catch (const std::exception& error) {
    log.WriteErrorF(u"[%s:%d] '%S'", function, line, error.what());
  } catch (...) {
    log.WriteErrorF(u"[%s:%d] 'Unknown exception'", function, line);
  }
  return E_UNEXPECTED;
}

}  // namespace framework
