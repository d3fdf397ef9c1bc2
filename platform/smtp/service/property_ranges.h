// Ids for the properties that components of their own keep on mails.
#pragma once

#include "platform/system/guid.h"
#include "platform/text/types.h"

namespace smtp {

constexpr DWORD kLargestPropertyRange = 0x100;

// The first id of the range.
DWORD FirstPropertyId(const GUID& range);

}  // namespace smtp
