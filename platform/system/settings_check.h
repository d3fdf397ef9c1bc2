// Whether a program can know its settings. One that can't must not run: it would take each default for the
// administrator's choice.
#pragma once

#include <string>

#include "platform/text/types.h"

namespace sys {

// Others may keep the registry locked for so long; a program's start waits that long for them.
constexpr DWORD kPatience = 20'000;  // milliseconds

// Says what is wrong with registrykey.ini or the registry; empty when both can be read.
PLATFORM_API std::string FindUnusableSettings(DWORD milliseconds = kPatience);
// Only with the registry.
PLATFORM_API std::string FindUnusableRegistry(DWORD milliseconds = kPatience);

// The error number for it.
constexpr DWORD kUnusableSettings = 1610;

// The same in numbers: 0, 1460 for a registry that stays locked, 2 when there is none or it has no key at all.
// Everything else means damage.
DWORD CheckRegistry(DWORD milliseconds);

}  // namespace sys
