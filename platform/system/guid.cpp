#include "platform/system/guid.h"

#include <sys/random.h>

#include "platform/text/format.h"

namespace sys {

GUID NewGuid() {
  GUID guid;
  // So few bytes always come at once and whole.
  if (getrandom(&guid, sizeof guid, 0) != sizeof guid) throw std::runtime_error("the system gives no random numbers");
  guid.data3 = WORD((guid.data3 & 0x0FFF) | 0x4000);    // version: random
  guid.data4[0] = BYTE((guid.data4[0] & 0x3F) | 0x80);  // variant
  return guid;
}

std::u16string GuidText(const GUID& guid) {
  const BYTE* rest = guid.data4;
  return text::Format(u"{%08lX-%04X-%04X-%02X%02X-%02X%02X%02X%02X%02X%02X}", guid.data1, guid.data2, guid.data3,
                      rest[0], rest[1], rest[2], rest[3], rest[4], rest[5], rest[6], rest[7]);
}

}  // namespace sys
