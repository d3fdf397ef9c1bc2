// The connection text of the user database that lies in an installation folder.
#pragma once

#include "platform/text/types.h"

extern "C" {

// Non-zero for success; the room counts the final zero. Otherwise the buffer stays as it was.
PLATFORM_API int ULGetConStr(const char16_t* folder, char16_t* buffer, DWORD room);
}
