// A disk with more room than the test machine's may have, for code that asks before it writes.
#pragma once

namespace testing_support {

// While one exists, statvfs tells this process that every disk which has any room has at least 3 GB.
class RoomyDisk {
 public:
  RoomyDisk();
  ~RoomyDisk();
  RoomyDisk(const RoomyDisk&) = delete;
  RoomyDisk& operator=(const RoomyDisk&) = delete;
};

}  // namespace testing_support
