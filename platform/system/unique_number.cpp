#include "platform/system/unique_number.h"

namespace sys {

DWORD NextUniqueNumber() {
  static std::atomic<DWORD> number = 0;
  return ++number;
}

}  // namespace sys
