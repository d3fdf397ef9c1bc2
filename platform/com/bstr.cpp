/*
 * Allocates and frees counted UTF-16 text and the memory that components hand to each other, all
 * of it from malloc. A BSTR points 8 bytes into its block, so it must be freed by SysFreeString
 * and not by free itself.
 */
#include "platform/com/bstr.h"

#include <cstdlib>
#include <cstring>
#include <limits>
#include <new>

namespace {

// The length in bytes stands in the four bytes before the text; the block begins four bytes earlier for alignment.
constexpr size_t kPrefix = 8;

char* BlockOf(BSTR text) {
  return reinterpret_cast<char*>(text) - kPrefix;
}

}  // namespace

// For 3 characters the block has 8 + 6 + 2 = 16 bytes: the 6 is stored at offset 4, the text
// starts at 8, and the closing zero isn't counted.
BSTR SysAllocStringLen(const char16_t* text, UINT length) {
  const size_t bytes = size_t(length) * sizeof(char16_t);
  if (bytes + sizeof(char16_t) > std::numeric_limits<UINT>::max()) return nullptr;
  char* block = static_cast<char*>(std::malloc(kPrefix + bytes + sizeof(char16_t)));
  if (!block) return nullptr;
  const UINT stored = UINT(bytes);
  std::memcpy(block + kPrefix - sizeof stored, &stored, sizeof stored);
  BSTR result = reinterpret_cast<BSTR>(block + kPrefix);
  if (text) std::memcpy(result, text, bytes);
  result[length] = 0;
  return result;
}

void SysFreeString(BSTR text) {
  if (text) std::free(BlockOf(text));
}

UINT SysStringByteLen(BSTR text) {
  if (!text) return 0;
  UINT bytes;
  std::memcpy(&bytes, BlockOf(text) + kPrefix - sizeof bytes, sizeof bytes);
  return bytes;
}

UINT SysStringLen(BSTR text) {
  return SysStringByteLen(text) / sizeof(char16_t);
}

void* CoTaskMemAlloc(size_t size) {
  // malloc(0) may return null, which a caller would take for a lack of memory.
  return std::malloc(size ? size : 1);
}

void CoTaskMemFree(void* memory) {
  std::free(memory);
}

namespace com {

BSTR NewBstr(std::u16string_view text) {
  BSTR result = nullptr;
  // Checked before the cast, which would cut a longer size down to 32 bits.
  if (text.size() <= std::numeric_limits<UINT>::max())
    result = SysAllocStringLen(text.data() ? text.data() : u"", UINT(text.size()));
  if (!result) throw std::bad_alloc();
  return result;
}

}  // namespace com
