// Why a value of the registry can't be read.
#pragma once

#include "platform/system/registry.h"

namespace sys {

// 0 for a value that can, of whatever type.
inline DWORD ReadError(const RegKey& key, std::u16string_view name) {
  return key.Query(name, nullptr, nullptr, nullptr);
}

}  // namespace sys
