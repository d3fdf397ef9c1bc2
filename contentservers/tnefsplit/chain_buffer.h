// Buffers that belong together, such as a value with its bytes: they hang on the first one and are freed with it.
#pragma once

#include <cstddef>

#include "platform/system/error.h"

namespace tnefsplit {

HRESULT AllocateChainBuffer(size_t size, void** buffer);            // the head of a new chain
HRESULT AllocateChainMore(size_t size, void* head, void** buffer);  // E_INVALIDARG when `head` is none
HRESULT FreeChainBuffer(void* head);                                // E_FAIL when it is none

// For std::unique_ptr.
struct FreeChain {
  void operator()(void* head) const { FreeChainBuffer(head); }
};

}  // namespace tnefsplit
