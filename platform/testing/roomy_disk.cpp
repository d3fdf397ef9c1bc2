/*
 * Replaces statvfs for the whole process: the real figures come from fstatvfs, and the free room
 * and files are then overwritten while a RoomyDisk holds numbers in the shared atomics. A room of
 * 0 switches that off.
 */
#include "platform/testing/roomy_disk.h"

#include <fcntl.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <atomic>

namespace {

std::atomic<ULONGLONG> told_room = 0, told_files = 0;

}  // namespace

// In place of the C library's, also for the libraries.
extern "C" __attribute__((visibility("default"))) int statvfs(const char* path, struct statvfs* disk) noexcept {
  const int file = open(path, O_PATH | O_CLOEXEC);
  if (file < 0) return -1;
  const int result = fstatvfs(file, disk);
  close(file);
  if (result == 0 && told_room > 0 && disk->f_bavail > 0) {
    disk->f_bavail = told_room / disk->f_frsize;
    disk->f_files = disk->f_favail = told_files;
  }
  return result;
}

namespace testing_support {

RoomyDisk::RoomyDisk(ULONGLONG room, ULONGLONG files) {
  told_files = files;
  // Comes last, as a room above 0 switches the replacement on and the files must be there by then.
  told_room = room;
}

RoomyDisk::~RoomyDisk() {
  told_room = 0;
}

}  // namespace testing_support
