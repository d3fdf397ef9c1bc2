// What the machine gives this process: all that it has, or less where the service manager, a container or the account
// sets a limit. Whoever takes work from others takes no more than fits, for at the limit the system ends or refuses
// whatever asks next.
#pragma once

#include "platform/text/types.h"

namespace sys {

PLATFORM_API ULONGLONG MostThreads();  // together with the other processes of its service
PLATFORM_API ULONGLONG MostMemory();   // in bytes, likewise
PLATFORM_API ULONGLONG MostFiles();    // open at a time

// Strangers can cause any amount of spam and of records about it. Whoever keeps these leaves so much of the disk to the
// mail.
constexpr ULONGLONG kRoomForMail = 100 * 1024 * 1024;

}  // namespace sys
