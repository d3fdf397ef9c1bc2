// The failure that passes by itself: others have held a database file for longer than the connection waits. Its code is
// E_FAIL, like that of a missing or damaged file; who has to tell them apart catches this type.
#pragma once

#include "platform/com/error.h"

namespace ado {

class PLATFORM_API LockedError : public _com_error {
 public:
  explicit LockedError(std::u16string description) : _com_error(E_FAIL, std::move(description)) {}
};

}  // namespace ado
