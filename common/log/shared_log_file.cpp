#include "common/log/shared_log_file.h"

#include <fcntl.h>
#include <sched.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <unistd.h>

#include <mutex>

#include "platform/system/named_mutex.h"
#include "platform/system/path.h"
#include "platform/text/convert.h"

namespace logging {
namespace {

constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";
constexpr std::string_view kHeader =
    "\xEF\xBB\xBF"
    "Date,Time,Milliseconds,Log Level,Process ID,Thread ID,Event Type,Source,Description\r\n"
    "\r\n";

}  // namespace

void SharedLogFile::SetPlace(const std::string& path, DWORD size_limit) {
  path_ = path;
  backup_ = path.substr(0, path.size() - sys::ExtensionOf(path).size()) + "bak";
  size_limit_ = size_limit;
}

bool SharedLogFile::Open() {
  if (file_.is_open() && IsAtPath()) return true;
  sys::NamedMutex lock(text::FromUtf8(path_));
  std::lock_guard guard(lock);
  if (!sys::FileExists(path_) && !StartNewFile(false)) return false;
  if (!OpenExisting()) return false;
  if (!StartsLikeLog()) Rotate();
  return file_.is_open();
}

bool SharedLogFile::Append(std::string_view lines) {
  if (!Open()) return false;
  if (size_ != own_end_ && EndsInsideLine()) file_.Write("\r\n");
  own_end_ = 0;
  if (!file_.Write(lines)) return false;
  own_end_ = size_ += lines.size();
  if (size_limit_ != 0 && size_ > size_limit_) RotateUnlessDone();
  return true;
}

// False when another program has rotated the log, or somebody has taken it away. Asks for no times: a look at them
// would make the next write slower.
bool SharedLogFile::IsAtPath() {
  struct statx found;
  if (statx(AT_FDCWD, path_.c_str(), 0, STATX_INO | STATX_SIZE, &found) != 0) return false;
  size_ = found.stx_size;
  return found.stx_ino == inode_ && makedev(found.stx_dev_major, found.stx_dev_minor) == device_;
}

bool SharedLogFile::OpenExisting() {
  sys::OpenOptions options;
  options.write = options.append = true;
  struct stat opened;
  if (!file_.Open(path_, options) || fstat(file_.descriptor(), &opened) != 0) return false;
  device_ = opened.st_dev;
  inode_ = opened.st_ino;
  size_ = opened.st_size;
  own_end_ = 0;
  return true;
}

// An empty file does, too.
bool SharedLogFile::StartsLikeLog() const {
  char start[kByteOrderMark.size()];
  const ssize_t size = pread(file_.descriptor(), start, sizeof start, 0);
  return size >= 0 && kByteOrderMark.starts_with(std::string_view(start, size));
}

// True when the last line's writer was killed or the disk was full. A line that is just being written looks the same
// for a moment, hence the further looks.
bool SharedLogFile::EndsInsideLine() {
  for (int look = 0; look < 20; ++look) {
    char last;
    if (size_ <= kByteOrderMark.size()) return false;
    if (pread(file_.descriptor(), &last, 1, size_ - 1) != 1 || last == '\n') return false;
    sched_yield();
    struct stat now;
    if (fstat(file_.descriptor(), &now) == 0) size_ = now.st_size;
  }
  return true;
}

// The new file is complete before anything moves: a full disk costs neither the log nor its backup.
bool SharedLogFile::StartNewFile(bool keep_old) {
  const std::string fresh = path_ + ".new";
  sys::File file;
  sys::OpenOptions options;
  options.disposition = sys::Disposition::kCreateAlways;
  options.write = true;
  options.mode = sys::kGroupFile;
  const bool done = file.Open(fresh, options) && file.Write(kHeader) && file.Flush() &&
                    (!keep_old || sys::MoveFile(path_, backup_, true)) && sys::MoveFile(fresh, path_, true);
  if (!done) sys::DeleteFile(fresh);
  return done;
}

// Needs the lock of the path. When it fails, log and backup stay as they are.
void SharedLogFile::Rotate() {
  if (backup_ == path_) return;
  if (EndsInsideLine() && !file_.Write("\r\n")) return;
  if (StartNewFile(true)) OpenExisting();
}

void SharedLogFile::RotateUnlessDone() {
  sys::NamedMutex lock(text::FromUtf8(path_));
  std::lock_guard guard(lock);
  if (IsAtPath() && size_ > size_limit_) Rotate();
}

}  // namespace logging
