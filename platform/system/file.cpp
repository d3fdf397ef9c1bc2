#include "platform/system/file.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

#include "platform/system/error.h"
#include "platform/system/installation.h"
#include "platform/system/layout.h"
#include "platform/system/path.h"

namespace sys {
namespace {

int OpenFlags(const OpenOptions& options) {
  int flags = O_CLOEXEC | O_NOCTTY;
  if (options.append) flags |= O_APPEND;
  if (!options.write && !options.append) {
    flags |= O_RDONLY;
  } else {
    flags |= options.read ? O_RDWR : O_WRONLY;
  }
  if (options.disposition == Disposition::kCreateNew) return flags | O_CREAT | O_EXCL;
  const bool creates =
      options.disposition == Disposition::kCreateAlways || options.disposition == Disposition::kOpenAlways;
  return creates ? flags | O_CREAT : flags;
}

// Pipes and devices have no sharing; a folder cannot be opened as a file.
bool Lock(int descriptor, bool share) {
  struct stat status;
  if (fstat(descriptor, &status) != 0) return false;
  if (S_ISDIR(status.st_mode)) {
    errno = EISDIR;
    return false;
  }
  return !S_ISREG(status.st_mode) || flock(descriptor, (share ? LOCK_SH : LOCK_EX) | LOCK_NB) == 0;
}

bool IsNameOf(const std::string& path, int descriptor) {
  struct stat named, open;
  return stat(path.c_str(), &named) == 0 && fstat(descriptor, &open) == 0 && named.st_dev == open.st_dev &&
         named.st_ino == open.st_ino;
}

// The descriptor itself may be for reading only, which ftruncate refuses.
bool Empty(int descriptor) {
  struct stat status;
  if (fstat(descriptor, &status) != 0) return false;
  return status.st_size == 0 || truncate(("/proc/self/fd/" + std::to_string(descriptor)).c_str(), 0) == 0;
}

// A descriptor that is open refuses what it was not opened for; anything else that has no number is a fault of the
// disk.
bool FailTransfer(int descriptor, DWORD fault) {
  if (errno == EIO) {
    SetLastError(fault);
  } else if (errno == EBADF && descriptor >= 0) {
    SetLastError(ERROR_ACCESS_DENIED);
  } else {
    FailWithErrno();
  }
  return false;
}

}  // namespace

File::File(File&& other) noexcept
    : descriptor_(std::exchange(other.descriptor_, -1)),
      delete_on_close_(other.delete_on_close_),
      path_(std::move(other.path_)) {}

File& File::operator=(File&& other) noexcept {
  if (this != &other) {
    Close();
    descriptor_ = std::exchange(other.descriptor_, -1);
    delete_on_close_ = other.delete_on_close_;
    path_ = std::move(other.path_);
  }
  return *this;
}

bool File::Open(const std::string& path, const OpenOptions& options) {
  Close();
  const bool creates = options.disposition == Disposition::kCreateAlways;
  const bool truncates = options.disposition == Disposition::kTruncateExisting;
  if (truncates && !options.write) {
    SetLastError(ERROR_INVALID_PARAMETER);
    return false;
  }
  const int flags = OpenFlags(options);
  const DWORD mode = flags & O_CREAT ? ModeOfNewFile(options.mode) : 0;
  // Other accounts of the group may have put a link there, and root uses the folder too.
  const int links = FolderOf(path) == RunFolder() ? O_NOFOLLOW : 0;
  File file;
  do {
    file.Close();
    file.descriptor_ = TEMP_FAILURE_RETRY(open(path.c_str(), flags | links, mode));
    if (!file.is_open() || !Lock(file.descriptor_, options.share)) return FailWithErrno(path);
    // Somebody may have removed or replaced the file before it was locked: what lies at the path then counts.
  } while (!IsNameOf(path, file.descriptor_));
  // Until the lock is held the content may belong to another.
  if ((creates || truncates) && !Empty(file.descriptor_)) return FailWithErrno(path);
  file.path_ = path;
  file.delete_on_close_ = options.delete_on_close;
  *this = std::move(file);
  return true;
}

bool File::OpenUnnamed(const std::string& folder) {
  Close();
  path_.clear();
  descriptor_ = open(folder.c_str(), O_TMPFILE | O_RDWR | O_CLOEXEC, 0600);
  if (is_open()) return true;
  // ENOENT and the like are the folder's own failures; the others come from a file system without such files.
  if (errno != EOPNOTSUPP && errno != EISDIR && errno != EINVAL) {
    SetLastError(errno == ENOENT ? ERROR_PATH_NOT_FOUND : ErrorOfErrno(errno));
    return false;
  }
  std::string name = folder + "/.XXXXXX";
  descriptor_ = mkostemp(name.data(), O_CLOEXEC);
  return (is_open() && unlink(name.c_str()) == 0) || FailWithErrno(name);
}

void File::Close() {
  if (!is_open()) return;
  if (delete_on_close_ && IsNameOf(path_, descriptor_)) unlink(path_.c_str());
  // A child process that is just being started may still hold a copy of the descriptor, and with it the lock.
  flock(descriptor_, LOCK_UN);
  close(descriptor_);
  descriptor_ = -1;
  delete_on_close_ = false;
}

std::optional<size_t> File::Read(void* data, size_t size) {
  size_t done = 0;
  while (done < size) {
    const ssize_t count = TEMP_FAILURE_RETRY(read(descriptor_, static_cast<char*>(data) + done, size - done));
    if (count < 0) {
      FailTransfer(descriptor_, ERROR_READ_FAULT);
      return std::nullopt;
    }
    if (count == 0) break;
    done += count;
  }
  return done;
}

bool File::Write(const void* data, size_t size) {
  size_t done = 0;
  while (done < size) {
    const ssize_t count = TEMP_FAILURE_RETRY(write(descriptor_, static_cast<const char*>(data) + done, size - done));
    if (count < 0) return FailTransfer(descriptor_, ERROR_WRITE_FAULT);
    done += count;
  }
  return true;
}

std::optional<ULONGLONG> File::Seek(LONGLONG distance, int whence) {
  const off_t position = lseek(descriptor_, distance, whence);
  if (position >= 0) return position;
  FailWithErrno();
  return std::nullopt;
}

std::optional<ULONGLONG> File::Size() const {
  struct stat status;
  if (fstat(descriptor_, &status) == 0) return status.st_size;
  FailWithErrno();
  return std::nullopt;
}

bool File::SetSize(ULONGLONG size) {
  return ftruncate(descriptor_, size) == 0 || FailWithErrno();
}

bool File::Flush() {
  return fdatasync(descriptor_) == 0 || FailWithErrno();
}

void RaiseFileLimit() {
  rlimit limit;
  if (getrlimit(RLIMIT_NOFILE, &limit) != 0) return;
  limit.rlim_cur = limit.rlim_max;
  setrlimit(RLIMIT_NOFILE, &limit);
}

}  // namespace sys
