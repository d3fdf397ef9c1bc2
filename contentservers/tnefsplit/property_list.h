// The lists of MAPI properties that lie in the attributes of a TNEF stream.
#pragma once

#include "contentservers/tnefsplit/mapi.h"
#include "contentservers/tnefsplit/source.h"

namespace tnefsplit {

// The source stands at its first byte.
struct PropertyValue {
  DWORD tag;
  DWORD length;  // an object's interface id is no part of it
};
using PropertyCallback = std::function<void(const PropertyValue&)>;

// Hands out the values whose tags are listed; named properties are none of them. The source then stands behind the
// list, wherever the callback left it.
void WalkPropertyList(Source& source, DWORD count, std::span<const DWORD> tags, const PropertyCallback& callback);

// Nothing for a longer value. An empty one is a BadItem.
std::optional<std::string> ReadValue(Source& source, const PropertyValue& value, DWORD longest);

}  // namespace tnefsplit
