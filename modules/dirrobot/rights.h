// What a sender may ask of the robot.
#pragma once

#include "modules/dirrobot/context.h"

namespace dirrobot {

// The bits of his own entry in the allowance list, even if it has none; else those of the first of his groups that has
// an entry. None when he cannot be looked up. `users` is the engine's channel.
DWORD RightsOf(const CContext& context, const VARIANT& users, const std::u16string& sender);

}  // namespace dirrobot
