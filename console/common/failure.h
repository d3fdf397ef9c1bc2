// What went wrong, for a line of the log and for a message.
#pragma once

#include <functional>
#include <optional>
#include <string>

#include "platform/text/types.h"

namespace console {

struct Failure {
  HRESULT code;
  std::u16string reason;
};

// Runs the work; what it has thrown, if anything.
std::optional<Failure> FailureOf(const std::function<void()>& work);

// The same for work that a person has asked for. A failure is logged by a format that takes the code, and shown by a
// text that takes the reason; the result is then false.
bool Attempt(const char16_t* log_format, int text_id, const std::function<void()>& work);

// Raises sys::LastError as a _com_error.
[[noreturn]] void RaiseLastError();

}  // namespace console
