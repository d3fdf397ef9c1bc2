// The last error of the thread, which the operations of the platform set, as a result code or an exception.
#pragma once

#include "platform/com/error.h"

namespace com {

inline HRESULT LastResult() {
  return HRESULT_FROM_WIN32(sys::LastError());
}

// Check for an operation that says whether it is done.
inline void CheckSystem(bool is_done) {
  if (!is_done) throw _com_error(LastResult());
}

}  // namespace com
