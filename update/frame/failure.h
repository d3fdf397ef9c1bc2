// How the update tasks fail: with an exception that carries its line for the log.
#pragma once

#include "common/log/component_log.h"
#include "platform/com/described.h"
#include "platform/text/convert.h"

namespace update {

using Log = logging::ComponentLog;
constexpr DWORD kLogLimit = 5 << 20;

template <class... T>
[[noreturn]] void Fail(const char* format, const T&... values) {
  throw _com_error(E_FAIL, text::FromUtf8(text::Format(format, values...)));
}

// The format takes the result.
inline void Require(HRESULT result, const char* format) {
  if (FAILED(result)) Fail(format, result);
}

// False when the steps have failed, which the log then tells.
template <class Steps>
bool Attempt(const Log& log, Steps steps) {
  try {
    steps();
    return true;
  } catch (const _com_error& error) {
    log.Error("%S", com::ReasonOf(error));
  } catch (const std::exception& error) {
    log.Error("%s", error.what());
  }
  return false;
}

}  // namespace update
