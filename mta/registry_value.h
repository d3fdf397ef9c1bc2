// Why a value of the registry can't be read, for the log.
#pragma once

#include "platform/system/registry.h"

inline DWORD ReadError(const sys::RegKey& key, std::u16string_view name) {
  DWORD type = 0, size = 0;
  return key.Query(name, &type, nullptr, &size);
}
