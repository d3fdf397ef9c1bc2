// A failed open for which the provider has a number of its own. Its code is E_FAIL.
#pragma once

#include "platform/com/error.h"

namespace ado {

constexpr LONG kNativeMissingFile = LONG(0xE022F8ED);

class PLATFORM_API NativeError : public _com_error {
 public:
  NativeError(LONG number, std::u16string description) : _com_error(E_FAIL, std::move(description)), number_(number) {}

  LONG number() const { return number_; }

 private:
  LONG number_;
};

}  // namespace ado
