// An input of libgsf over an ILockBytes.
#pragma once

#include <gsf/gsf-input.h>

#include "platform/com/storage/storage.h"

namespace com {

// What the readings of one compound file have in common.
struct LockBytesSource {
  Ptr<ILockBytes> bytes;
  HRESULT failure = S_OK;  // the last of the bytes themselves
  // A read beyond one of these fails.
  ULONGLONG reads_left = UINT64_MAX;
  ULONGLONG bytes_left = UINT64_MAX;
};

GsfInput* NewLockBytesInput(std::shared_ptr<LockBytesSource> source, ULONGLONG size);

}  // namespace com
