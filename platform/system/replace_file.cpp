// Putting a file into its place: whole, and never over another one by mistake.
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>

#include "platform/system/error.h"
#include "platform/system/file.h"
#include "platform/system/guid.h"
#include "platform/system/path.h"
#include "platform/text/convert.h"

namespace sys {
namespace {

// A renamed file is on the disk for good once its folder is.
bool FlushFolder(const std::string& path) {
  const std::string folder = FolderOf(path);
  const int descriptor = open(folder.empty() ? "." : folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  if (descriptor < 0) return FailWithErrno(path);
  const bool done = fsync(descriptor) == 0 || FailWithErrno();
  close(descriptor);
  return done;
}

// A file that is written beside its place and takes the place only when it is complete.
class Successor {
 public:
  explicit Successor(const std::string& path)
      : path_(path), beside_(JoinPath(FolderOf(path), "." + text::ToUtf8(GuidText(NewGuid())))) {}
  ~Successor() {
    if (!in_place_) unlink(beside_.c_str());
  }

  bool Open(DWORD mode) {
    return file_.Open(beside_, {.disposition = Disposition::kCreateNew, .read = false, .write = true, .mode = mode});
  }
  File& file() { return file_; }
  bool TakePlace(bool replace) {
    if (!file_.Flush()) return false;
    file_.Close();
    in_place_ = MoveFile(beside_, path_, replace);
    return in_place_ && FlushFolder(path_);
  }

 private:
  std::string path_;
  std::string beside_;
  File file_;
  bool in_place_ = false;
};

// Who could read a file and change it still can, whoever writes its next version.
bool CopyAccess(const struct stat& from, File& to) {
  const int descriptor = to.descriptor();
  const bool owned = fchown(descriptor, from.st_uid, from.st_gid) == 0 || fchown(descriptor, -1, from.st_gid) == 0;
  return (owned && fchmod(descriptor, from.st_mode & 0777) == 0) || FailWithErrno();
}

bool MoveToOtherDisk(const std::string& from, const std::string& to, bool replace) {
  struct stat status;
  if (lstat(from.c_str(), &status) != 0) return FailWithErrno(from);
  if (!S_ISREG(status.st_mode)) {
    SetLastError(ERROR_NOT_SAME_DEVICE);
    return false;
  }
  File source;
  Successor copy(to);
  if (!source.Open(from, {}) || !copy.Open(0600)) return false;
  std::string block(256 * 1024, '\0');
  for (;;) {
    const std::optional<size_t> count = source.Read(block.data(), block.size());
    if (!count) return false;
    if (*count == 0) break;
    if (!copy.file().Write(block.data(), *count)) return false;
  }
  const timespec times[] = {status.st_atim, status.st_mtim};
  if (futimens(copy.file().descriptor(), times) != 0) return FailWithErrno();
  return CopyAccess(status, copy.file()) && copy.TakePlace(replace) && DeleteFile(from);
}

}  // namespace

bool ReplaceFile(const std::string& path, std::string_view content, DWORD mode) {
  Successor successor(path);
  if (!successor.Open(mode) || !successor.file().Write(content)) return false;
  struct stat old;
  if (stat(path.c_str(), &old) == 0 && !CopyAccess(old, successor.file())) return false;
  return successor.TakePlace(true);
}

bool MoveFile(const std::string& from, const std::string& to, bool replace) {
  if (renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), replace ? 0 : RENAME_NOREPLACE) == 0) return true;
  if (errno == EXDEV) return MoveToOtherDisk(from, to, replace);
  // A file system without that flag still refuses to link over an existing name.
  if (errno == EINVAL && !replace && link(from.c_str(), to.c_str()) == 0) return DeleteFile(from);
  if (errno == EEXIST) {
    SetLastError(ERROR_ALREADY_EXISTS);
    return false;
  }
  return FailWithErrno(errno == ENOENT && FileExists(from) ? to : from);
}

}  // namespace sys
