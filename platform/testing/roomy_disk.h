// A disk with more room than the test machine's may have, or less, for code that asks before it writes.
#pragma once

#include "platform/text/types.h"

namespace testing_support {

// While one exists, statvfs tells this process that every disk which has any room has so many bytes and files.
class RoomyDisk {
 public:
  explicit RoomyDisk(ULONGLONG room = 3ull << 30, ULONGLONG files = 1'000'000);
  ~RoomyDisk();
  RoomyDisk(const RoomyDisk&) = delete;
  RoomyDisk& operator=(const RoomyDisk&) = delete;
};

}  // namespace testing_support
