// The text of a mail as another server gets it.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/com/interfaces.h"

namespace smtp {

struct FieldChanges {
  std::string added = {};                      // whole fields, for the top
  std::vector<std::string_view> removed = {};  // the names of those that are left out
};

// A copy of the content in which no server can find an end where there is none: a lone LF gets its CR, and a lone CR
// next to a dot becomes a blank. Throws a _com_error.
com::Ptr<IStream> MakeOutgoingText(IStream* content, const FieldChanges& changes);

}  // namespace smtp
