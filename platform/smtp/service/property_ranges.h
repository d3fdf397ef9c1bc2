// Ids for the properties that components of their own keep on mails.
#pragma once

#include "platform/system/guid.h"
#include "platform/text/types.h"

namespace smtp {

// The ids of a range are given out once in an installation. It may have up to 4,096.
HRESULT GetPropertyRange(const GUID& range, DWORD count, DWORD* first);

}  // namespace smtp
