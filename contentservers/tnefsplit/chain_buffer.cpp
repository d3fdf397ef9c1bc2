/*
 * Keeps buffers in chains that are freed as a whole. One map, guarded by one lock, holds for each
 * head a list that owns the head and all that was added to it. Only the head finds a chain; a
 * buffer that was added later does not.
 */
#include "contentservers/tnefsplit/chain_buffer.h"

#include <cstdlib>

#include "platform/com/error.h"

namespace tnefsplit {

namespace {

struct FreeMemory {
  void operator()(void* memory) const { std::free(memory); }
};
using Memory = std::unique_ptr<void, FreeMemory>;

std::mutex chains_lock;
std::map<void*, std::vector<Memory>> chains;  // by their heads, which they contain

Memory Allocate(size_t size) {
  Memory memory(std::malloc(size));
  if (!memory) throw std::bad_alloc();
  return memory;
}

}  // namespace

HRESULT AllocateChainBuffer(size_t size, void** buffer) {
  *buffer = nullptr;
  return com::Guard([&] {
    std::vector<Memory> chain;
    void* const head = chain.emplace_back(Allocate(size)).get();
    std::lock_guard guard(chains_lock);
    // Until here the local list owns the buffer, so an exception frees it while the caller's
    // pointer is still null.
    chains.emplace(head, std::move(chain));
    *buffer = head;
    return S_OK;
  });
}

HRESULT AllocateChainMore(size_t size, void* head, void** buffer) {
  *buffer = nullptr;
  return com::Guard([&] {
    std::lock_guard guard(chains_lock);
    const auto chain = chains.find(head);
    if (chain == chains.end()) return E_INVALIDARG;
    *buffer = chain->second.emplace_back(Allocate(size)).get();
    return S_OK;
  });
}

HRESULT FreeChainBuffer(void* head) {
  std::lock_guard guard(chains_lock);
  return chains.erase(head) > 0 ? S_OK : E_FAIL;
}

}  // namespace tnefsplit
