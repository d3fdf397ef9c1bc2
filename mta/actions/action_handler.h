// The action handler: it marks the mail itself, and hands everything that leaves something behind to the middle layer.
// All it needs stands in the action bag.
#pragma once

#include "platform/com/interfaces.h"

namespace ACTIONSLIB {

constexpr HRESULT kSubmitted = 1;  // the middle layer has carried out its part

struct Handled {
  DWORD failed = 0;              // bits of QLS_ACTION
  bool is_mail_changed = false;  // the mail's stream has new content
};

// `actions` are bits of QLS_ACTION that make sense together. What fails keeps no other action from being carried out.
HRESULT InvokeAction(DWORD actions, bool marks_for_archives, IPropertyBag* bag, const VARIANT* channels,
                     Handled* handled);

}  // namespace ACTIONSLIB
