// What the cleaner changes in a document: a letter X breaks a name, and comments enclose the content of scripts. No
// character is taken away.
#pragma once

#include <compare>
#include <string>
#include <string_view>
#include <vector>

#include "platform/text/types.h"

namespace scriptstrip {

// Packed, for a hostile document needs very many.
struct Edit {
  enum Kind : BYTE { kOpenComment, kCloseComment, kPutX, kReplaceByX };

  size_t at : 56;
  Kind kind : 8;

  auto operator<=>(const Edit&) const = default;
};

// In the order of their places.
using Edits = std::vector<Edit>;

// Puts the edits from `later` on into their places among those from `first` on.
void MergeEdits(Edits* edits, size_t first, size_t later);

// The document with its changes, behind `start`.
std::string ApplyEdits(std::string start, std::string_view document, const Edits& edits);

}  // namespace scriptstrip
