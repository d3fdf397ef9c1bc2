// The item is at fault: it is damaged, or more than the limits allow. Every other exception means trouble on this
// machine and must never pass as damage, for what was lost then would be missing from a mail without a word.
#pragma once

#include "platform/com/error.h"

namespace tnefsplit {

class BadItem final : public _com_error {
 public:
  explicit BadItem(HRESULT code = E_FAIL) : _com_error(code) {}
};

}  // namespace tnefsplit
