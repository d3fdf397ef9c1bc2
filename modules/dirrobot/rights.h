// What a sender may ask of the robot.
#pragma once

#include "modules/dirrobot/context.h"

namespace dirrobot {

constexpr DWORD kUnknownRights = 1u << 31;  // he could not be looked up, and may do nothing

// The bits of his own entry in the allowance list, even if it has none; else those of the first of his groups that has
// an entry. Nothing yet when the engine is to ask a directory, and to call once more.
// `users` is the engine's channel.
std::optional<DWORD> RightsOf(const CContext& context, IPropertyBag* bag, const VARIANT& users,
                              const text::Address& sender);

}  // namespace dirrobot
