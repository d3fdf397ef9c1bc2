// Operations on files and folders by name.
#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <cerrno>
#include <memory>

#include "platform/system/clock.h"
#include "platform/system/error.h"
#include "platform/system/file.h"
#include "platform/system/layout.h"

namespace sys {
namespace {

std::optional<struct stat> StatusOf(const std::string& path) {
  struct stat status;
  if (stat(path.c_str(), &status) == 0) return status;
  FailWithErrno(path);
  return std::nullopt;
}

// To get megabytes of memory page by page takes several times as long as to fill them, above all in a virtual machine.
std::string RoomFor(size_t size) {
  constexpr size_t kLargePage = 2 << 20;
  std::string room;
  room.reserve(size);
  void* start = room.data();
  if (size_t rest = size; std::align(kLargePage, kLargePage, start, rest)) {
    madvise(start, rest / kLargePage * kLargePage, MADV_HUGEPAGE);
  }
  room.resize(size);
  return room;
}

}  // namespace

std::optional<std::string> ReadWholeFile(const std::string& path) {
  File file;
  if (!file.Open(path, {})) return std::nullopt;
  // One byte more than the size tells that the end was reached; what has no size, such as a pipe, goes on.
  std::string content = RoomFor(file.Size().value_or(0) + 1);
  size_t length = 0;
  for (;;) {
    const std::optional<size_t> count = file.Read(content.data() + length, content.size() - length);
    if (!count) return std::nullopt;
    length += *count;
    if (length < content.size()) break;
    content.resize(content.size() * 2);
  }
  content.resize(length);
  return content;
}

bool FileExists(const std::string& path) {
  return StatusOf(path).has_value();
}

bool FolderExists(const std::string& path) {
  const auto status = StatusOf(path);
  return status && S_ISDIR(status->st_mode);
}

bool HasRoomFor(ULONGLONG size, const std::string& folder) {
  constexpr ULONGLONG kReserve = 16 << 20, kCopies = 3;  // of a mail while it is worked on
  constexpr ULONGLONG kBytesOfFile = 16 * 1024;          // most disks have one file for so many
  struct statvfs disk;
  if (statvfs(folder.c_str(), &disk) != 0) return true;
  ULONGLONG room = disk.f_bavail * disk.f_frsize;
  if (disk.f_files != 0) room = std::min<ULONGLONG>(room, disk.f_favail * kBytesOfFile);  // 0: without a limit
  return room / kCopies >= kReserve / kCopies + size;
}

std::optional<ULONGLONG> FileSize(const std::string& path) {
  const auto status = StatusOf(path);
  if (!status) return std::nullopt;
  return status->st_size;
}

std::optional<text::FileTime> LastWriteTime(const std::string& path) {
  const auto status = StatusOf(path);
  if (!status) return std::nullopt;
  return FileTimeOf(status->st_mtim.tv_sec, status->st_mtim.tv_nsec);
}

bool DeleteFile(const std::string& path) {
  return unlink(path.c_str()) == 0 || FailWithErrno(path);
}

bool MakeFolder(const std::string& path) {
  if (mkdir(path.c_str(), ModeOfNewFile(0700)) == 0) return true;
  FailWithErrno(path);
  if (errno == EEXIST) SetLastError(ERROR_ALREADY_EXISTS);
  return false;
}

bool RemoveFolder(const std::string& path) {
  return rmdir(path.c_str()) == 0 || FailWithErrno(path);
}

}  // namespace sys
