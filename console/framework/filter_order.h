// The order in which accepted mail meets the filters. It lies in the registry, where each module of an engine has an
// index (mta/module_list.h). Both functions fail with a _com_error.
#pragma once

#include <string>
#include <vector>

#include "platform/text/types.h"

namespace console {

struct ChainedFilter {
  std::u16string name;  // of its value
  std::u16string library;
  DWORD index = 0;
};

// Without the modules that have to keep their places.
std::vector<ChainedFilter> ReadFilterOrder();

// Gives the indexes that the filters have out again, in the order of these names, in one change.
void StoreFilterOrder(const std::vector<std::u16string>& names);

}  // namespace console
