// The action handler: it marks the mail itself, and hands everything that leaves something behind to the middle layer.
// All it needs stands in the action bag.
#pragma once

#include "platform/com/interfaces.h"

namespace ACTIONSLIB {

constexpr HRESULT kSubmitted = 1;  // the middle layer has carried out its part

// `actions` are bits of QLS_ACTION. `is_mail_changed` becomes true when the mail's stream has new content.
HRESULT InvokeAction(DWORD actions, bool marks_for_archives, IPropertyBag* bag, const VARIANT* channels,
                     bool* is_mail_changed);

}  // namespace ACTIONSLIB
