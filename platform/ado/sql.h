// Names in SQL.
#pragma once

#include <string>
#include <string_view>

#include "platform/text/types.h"

namespace ado {

// A name as SQL writes it, whatever characters it has. It keeps its case on a server too.
PLATFORM_API std::string Quote(std::string_view name);

}  // namespace ado
