// The words that the script cleaner looks for, in any case.
#pragma once

#include <string_view>

#include "platform/text/types.h"

namespace scriptstrip {

enum class Keyword : BYTE {
  kNone,
  kElement,         // runs code wherever it stands
  kHandler,         // an attribute with code, or one that binds data
  kStyleFunction,   // brings code or outside content into a style
  kRefresh,         // leads to another page
  kScriptLanguage,  // the scheme of a URL with code
};

Keyword FindKeyword(std::string_view word);

// Whether the word holds a style function or a script language among other characters.
bool HidesKeyword(std::string_view word);

}  // namespace scriptstrip
