// The XML file in which patches are announced.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "platform/com/variant.h"

namespace patchprobe {

struct Patch {
  std::map<std::string, com::Variant, std::less<>> fields;  // all six
  DWORD last_build = 0;                                     // the highest one that needs it
  std::string product;                                      // empty for all
};

// A list with any flaw raises a _com_error that tells it.
std::vector<Patch> ReadPatchList(std::string_view xml);

}  // namespace patchprobe
