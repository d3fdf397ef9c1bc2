/*
 * Walks over the attributes of a TNEF stream in memory and rewrites the length and checksum of
 * each in place, so that both agree with the data that is there.
 */
#include "contentservers/tnefsplit/mending.h"

#include <algorithm>
#include <cstring>
#include <numeric>

#include "platform/text/types.h"

namespace tnefsplit {

void MendTnef(std::string* tnef) {
  constexpr size_t kHeader = 6, kLength = 5, kAttributeHeader = 9;
  for (size_t at = kHeader; at + kAttributeHeader <= tnef->size();) {
    const size_t data = at + kAttributeHeader;
    DWORD length = 0;
    std::memcpy(&length, tnef->data() + at + kLength, sizeof length);
    // A length of 100 with 20 bytes left becomes 20.
    length = DWORD(std::min<size_t>(length, tnef->size() - data));
    std::memcpy(tnef->data() + at + kLength, &length, sizeof length);
    const WORD sum = std::accumulate(tnef->begin() + ptrdiff_t(data), tnef->begin() + ptrdiff_t(data + length), WORD(0),
                                     [](WORD so_far, char c) { return WORD(so_far + BYTE(c)); });
    at = data + length + sizeof sum;
    // Adds up to two bytes where the checksum itself is missing or cut; the loop works with
    // offsets, so moving the string does no harm.
    tnef->resize(std::max(tnef->size(), at));
    std::memcpy(tnef->data() + at - sizeof sum, &sum, sizeof sum);
  }
}

}  // namespace tnefsplit
