// The mail by which the robot tells a sender what went wrong. It quotes his mail, but never his password.
#pragma once

#include "modules/dirrobot/bodies.h"
#include "modules/dirrobot/context.h"

namespace dirrobot {

struct Reply {
  const text::Address& recipient;
  const std::u16string& message;
  const Bodies& quoted;
};

// Puts it into the pickup folder, from where it passes the chain like any mail. `bag` is that of the command mail. A
// failure is only logged.
void SendReply(const CContext& context, const VARIANT* channels, IPropertyBag* bag, const Reply& reply);

}  // namespace dirrobot
