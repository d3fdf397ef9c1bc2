// The stream form in which bags go from one process to another. Integers are little-endian, and nothing is aligned:
//
//   count (4)   then for each entry, in the order of names:
//   name        a text: its length in bytes with the final zero (4), then the UTF-16 units; a null one has length 0
//   type (2)    the VARTYPE
//   value       its own bytes, or a text for VT_BSTR
//
// An array has the number of its elements (4), that of its dimensions (4), count (4) and lower bound (4) of each, the
// first one first, and then its elements as they lie in its data block.
#pragma once

#include "msgobjects/valuebag/property_bag.h"

namespace valuebag {

HRESULT SaveEntries(const Entries& entries, IStream* stream);

// Adds to `entries` what was complete when a failure ends it.
HRESULT LoadEntries(IStream* stream, Entries* entries);

// What the format knows, for both directions.
constexpr UINT kMaxDimensions = 3;
bool IsArrayElement(VARTYPE type);
ULONG ScalarSize(VARTYPE type);  // 0 for a type that has no form of its own

}  // namespace valuebag
