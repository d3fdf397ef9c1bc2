// The path under which a mail is saved into a folder: its name tells sender, recipient and subject.
#pragma once

#include "mta/message_info.h"

// The bare address in a text such as "Ann" <ann@example.com> or ann@example.com (Ann).
std::u16string ExtractAddress(std::u16string_view text);

// Whatever the mail says, the file lies directly in the folder. An empty folder gives a path without one.
std::u16string BuildSaveFileName(std::u16string_view folder, const CIMessageInfo& info);
