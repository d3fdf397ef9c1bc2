// Ids for objects whose address has to travel in 32 bits: in a VT_UI4 of a property bag or a channel. One table serves
// the whole process.
#pragma once

#include "platform/text/types.h"

namespace com {

// Ids are counted up, never 0, and not used again before the counter wraps.
PLATFORM_API DWORD PutHandle(void* object);
PLATFORM_API void* GetHandle(DWORD id);  // null for an id that was removed or never given
PLATFORM_API void* RemoveHandle(DWORD id);

}  // namespace com
