// String tables: texts for people, found by their keys. A table is a file in the installation folder, NAME.strings, in
// UTF-8 with a text a line: key = text. In a text, \n is a line break and \\ a backslash; # begins a comment line.
//
// Results are non-zero for success. A failure leaves the buffer as it was, so a caller can put a text of its own there
// before.
#pragma once

#include "platform/text/format.h"

struct StringTable;

extern "C" {

PLATFORM_API int VeskInitW(StringTable** table, const char16_t* name, const char16_t* folder);
// The room counts the final zero. A text that needs more is a failure.
PLATFORM_API int VeskLoadStringW(const StringTable* table, const char16_t* key, char16_t* buffer, DWORD room);
PLATFORM_API int VeskFormatStringArgsW(const StringTable* table, const char16_t* key, char16_t* buffer, DWORD room,
                                       text::Args values);
PLATFORM_API int VeskUninit(StringTable* table);
}
