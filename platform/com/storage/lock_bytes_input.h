// An input of libgsf over an ILockBytes.
#pragma once

#include <gsf/gsf-input.h>

#include "platform/com/storage/storage.h"

namespace com {

// What the readings of one compound file have in common.
struct LockBytesSource {
  Ptr<ILockBytes> bytes;
  HRESULT failure = S_OK;  // the last of the bytes themselves
  size_t reads = 0;
  size_t most_reads = SIZE_MAX;  // any further one fails
};

GsfInput* NewLockBytesInput(std::shared_ptr<LockBytesSource> source, ULONGLONG size);

}  // namespace com
