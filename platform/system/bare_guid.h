// A GUID as a part of a name: of a file, of a mail or of a row.
#pragma once

#include "platform/system/guid.h"

namespace sys {

// 36 characters: GuidText without its braces.
inline std::u16string BareGuidText(const GUID& guid) {
  return GuidText(guid).substr(1, 36);
}

}  // namespace sys
