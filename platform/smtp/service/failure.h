// Failed operations of the platform become exceptions inside the service.
#pragma once

#include "platform/com/error.h"

namespace smtp {

inline void Check(bool done) {
  if (!done) throw _com_error(HRESULT_FROM_WIN32(sys::LastError()));
}

}  // namespace smtp
