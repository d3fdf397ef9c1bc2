// Paths: native, in UTF-8, with "/" between folders.
#pragma once

#include <string>
#include <string_view>

#include "platform/text/types.h"

namespace sys {

// Exactly one separator between folder and name, whether the folder ends in one or not.
PLATFORM_API std::string JoinPath(std::string_view folder, std::string_view name);

// The part behind the last separator, and the part in front of it ("/" for a file in the root, "" without a separator).
PLATFORM_API std::string FileNameOf(std::string_view path);
PLATFORM_API std::string FolderOf(std::string_view path);

// The file name's extension without its dot; "" without one. A dot in a folder's name is none.
PLATFORM_API std::string ExtensionOf(std::string_view path);

// A plain file name out of one that came from outside: what follows the last separator of either kind, without control
// characters and never "." or "..". May be empty.
PLATFORM_API std::string PlainFileName(std::string_view outside_name);

}  // namespace sys
