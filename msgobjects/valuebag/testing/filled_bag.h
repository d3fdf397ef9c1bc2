// Property holders with given entries, for the tests of all who take or hand out one.
#pragma once

#include <utility>
#include <vector>

#include "msgobjects/valuebag/valuebag.h"
#include "platform/com/error.h"

namespace valuebag_testing {

using Properties = std::vector<std::pair<const char16_t*, com::Variant>>;

inline com::Ptr<IPropertyBag> Bag(const Properties& properties) {
  com::Ptr<IPropertyBag> bag;
  com::Check(CreatePropertyHolder(bag.Out()));
  for (auto [name, value] : properties) com::Check(bag->Write(name, &value));
  return bag;
}

}  // namespace valuebag_testing
