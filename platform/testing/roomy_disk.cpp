#include "platform/testing/roomy_disk.h"

#include <fcntl.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>

namespace {

constexpr fsblkcnt_t kRoom = 3ULL << 30;

std::atomic<int> roomy_disks = 0;

}  // namespace

// In place of the C library's, also for the libraries.
extern "C" __attribute__((visibility("default"))) int statvfs(const char* path, struct statvfs* disk) noexcept {
  const int file = open(path, O_PATH | O_CLOEXEC);
  if (file < 0) return -1;
  const int result = fstatvfs(file, disk);
  close(file);
  if (result == 0 && roomy_disks > 0 && disk->f_bavail > 0)
    disk->f_bavail = std::max<fsblkcnt_t>(disk->f_bavail, kRoom / disk->f_frsize);
  return result;
}

namespace testing_support {

RoomyDisk::RoomyDisk() {
  ++roomy_disks;
}

RoomyDisk::~RoomyDisk() {
  --roomy_disks;
}

}  // namespace testing_support
