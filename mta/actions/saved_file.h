// The path under which a mail is saved into a folder: its name tells sender, recipient and subject.
#pragma once

#include "mta/message_info.h"

// Whatever the mail says, the file lies directly in the folder. An empty folder gives a path without one.
std::u16string BuildSaveFileName(std::u16string_view folder, const CIMessageInfo& info);
