// Putting a file into its place: whole, and never over another one by mistake.
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>

#include "platform/system/error.h"
#include "platform/system/file.h"
#include "platform/system/folder_flush.h"
#include "platform/system/guid.h"
#include "platform/system/path.h"
#include "platform/system/successor.h"
#include "platform/text/convert.h"

namespace sys {
namespace {

// Who could read a file and change it still can, whoever writes its next version.
bool CopyAccess(const struct stat& from, File& to) {
  const int descriptor = to.descriptor();
  // Only a privileged process may give a file to another owner. The second call leaves the owner
  // alone (-1) and sets just the group; if that fails too, so does the whole copy.
  const bool owned = fchown(descriptor, from.st_uid, from.st_gid) == 0 || fchown(descriptor, -1, from.st_gid) == 0;
  return (owned && fchmod(descriptor, from.st_mode & 0777) == 0) || FailWithErrno();
}

// Copies into a hidden file in the target's folder, so the last step is a rename on one disk and
// nobody sees half a file under the new name. Links and folders are refused, as lstat does not
// follow a link.
bool MoveToOtherDisk(const std::string& from, const std::string& to, bool replace) {
  struct stat status;
  if (lstat(from.c_str(), &status) != 0) return FailWithErrno(from);
  if (!S_ISREG(status.st_mode)) {
    SetLastError(ERROR_NOT_SAME_DEVICE);
    return false;
  }
  File source;
  Successor copy;
  // Only the owner can open the copy until CopyAccess gives it the rights of the source.
  if (!source.Open(from, {}) || !copy.Open(FolderOf(to), 0600)) return false;
  std::string block(256 * 1024, '\0');
  for (;;) {
    const std::optional<size_t> count = source.Read(block.data(), block.size());
    if (!count) return false;
    if (*count == 0) break;
    if (!copy.file().Write(block.data(), *count)) return false;
  }
  // Set after the last write, which would change the modification time again.
  const timespec times[] = {status.st_atim, status.st_mtim};
  if (futimens(copy.file().descriptor(), times) != 0) return FailWithErrno();
  // The source goes last, when its copy is flushed and in place. A failure before that leaves the
  // source where it was.
  return CopyAccess(status, copy.file()) && copy.TakePlace(to, replace) && DeleteFile(from);
}

}  // namespace

// Clears up after every early return. Move empties the name once the file is in place, and then
// nothing is removed.
Successor::~Successor() {
  if (!hidden_.empty()) unlink(hidden_.c_str());
}

bool Successor::Open(const std::string& folder, DWORD mode) {
  const std::string path = JoinPath(folder, "." + text::ToUtf8(GuidText(NewGuid())));
  if (!file_.Open(path, {.disposition = Disposition::kCreateNew, .read = false, .write = true, .mode = mode}))
    return false;
  // Remembered only after the file was created, so the destructor never unlinks a file that this
  // object did not make.
  hidden_ = path;
  return true;
}

bool Successor::TakePlace(const std::string& path, bool replace) {
  // Content first, then the name, then the folder that holds the name: in another order a crash
  // could leave the name with incomplete content.
  return (!file_.is_open() || file_.Flush()) && Move(path, replace) && FlushFolder(FolderOf(path));
}

bool Successor::TakePlaceUnflushed(const std::string& path) {
  // The name cannot be on the disk before the content is.
  constexpr int kAll = SYNC_FILE_RANGE_WAIT_BEFORE | SYNC_FILE_RANGE_WRITE | SYNC_FILE_RANGE_WAIT_AFTER;
  // Offset 0 with length 0 means the whole file. The folder is not flushed, so after a crash the
  // path may still show the old file.
  return (sync_file_range(file_.descriptor(), 0, 0, kAll) == 0 || FailWithErrno()) && Move(path, true);
}

bool Successor::Move(const std::string& path, bool replace) {
  file_.Close();
  if (!MoveFile(hidden_, path, replace)) return false;
  hidden_.clear();
  return true;
}

bool CopyAccess(const std::string& from, File& to) {
  struct stat status;
  return stat(from.c_str(), &status) == 0 ? CopyAccess(status, to) : FailWithErrno(from);
}

bool MakeLastingFolder(const std::string& path) {
  if (FolderExists(path)) return true;
  if (MakeFolder(path)) return FlushFolder(FolderOf(path));
  // Another process may have made the folder since the first check. That is fine, unless the name
  // belongs to something other than a folder.
  return LastError() == ERROR_ALREADY_EXISTS && FolderExists(path);
}

bool ReplaceFile(const std::string& path, std::string_view content, DWORD mode) {
  Successor successor;
  if (!successor.Open(FolderOf(path), mode) || !successor.file().Write(content)) return false;
  struct stat old;
  // An existing file passes its owner and rights on before the new one takes its name; `mode`
  // remains only where there was none.
  if (stat(path.c_str(), &old) == 0 && !CopyAccess(old, successor.file())) return false;
  return successor.TakePlace(path, true);
}

bool MoveFile(const std::string& from, const std::string& to, bool replace) {
  // The kernel checks for an existing target and renames in one step, so no other process can put
  // a file there in between.
  if (renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), replace ? 0 : RENAME_NOREPLACE) == 0) return true;
  if (errno == EXDEV) return MoveToOtherDisk(from, to, replace);
  // A file system without that flag still refuses to link over an existing name.
  if (errno == EINVAL && !replace && link(from.c_str(), to.c_str()) == 0) return DeleteFile(from);
  // Reached from the rename as well as from a failed link above, which has set errno anew.
  if (errno == EEXIST) {
    SetLastError(ERROR_ALREADY_EXISTS);
    return false;
  }
  // ENOENT can also mean that the target's folder is missing. If the source exists, the error
  // names the target.
  return FailWithErrno(errno == ENOENT && FileExists(from) ? to : from);
}

}  // namespace sys
