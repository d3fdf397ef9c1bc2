#include "common/util/files.h"

#include <sys/stat.h>
#include <sys/statvfs.h>

#include <cerrno>
#include <filesystem>

#include "common/util/path.h"
#include "platform/system/clock.h"
#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/system/layout.h"
#include "platform/system/path.h"

namespace util {
namespace {

std::string WithoutEndSeparator(const TextArg& path) {
  std::string native = path.Native();
  HlpRemoveBackslash(native);
  return native;
}

bool IsRealFolder(const sys::FoundFile& entry) {
  return entry.is_folder && !entry.is_link;
}

void DeleteContent(const std::string& folder) {
  // Nothing can be deleted from a folder that is read-only.
  if (access(folder.c_str(), R_OK | W_OK | X_OK) != 0) chmod(folder.c_str(), sys::ModeOfNewFile(0700));
  for (const sys::FoundFile& entry : sys::FindFiles(folder, "*").value_or(std::vector<sys::FoundFile>())) {
    const std::string path = sys::JoinPath(folder, entry.name);
    if (IsRealFolder(entry)) {
      DeleteContent(path);
      sys::RemoveFolder(path);
    } else {
      sys::DeleteFile(path);
    }
  }
}

}  // namespace

int HlpFileExists(const TextArg& path) {
  const std::string native = path.Native();
  if (sys::FileExists(native)) return 1;
  const std::string name = sys::FileNameOf(native);
  if (name.find_first_of("*?") == name.npos) return 0;
  const std::string folder = sys::FolderOf(native);
  const auto found = sys::FindFiles(folder.empty() ? "." : folder, name);
  return found && !found->empty();
}

int HlpFolderExists(const TextArg& folder) {
  return sys::FolderExists(folder.Native());
}

LONGLONG HlpGetFileSize(const TextArg& path) {
  const std::optional<ULONGLONG> size = sys::FileSize(path.Native());
  return size ? static_cast<LONGLONG>(*size) : -1;
}

LONGLONG HlpGetDiskFreeSpace(const TextArg& path) {
  std::string place = path.Native();
  struct statvfs disk;
  while (statvfs(place.c_str(), &disk) != 0) {
    if (errno != ENOENT || place.empty()) return -1;
    place = place.find('/') == place.npos ? "." : sys::FolderOf(place);
  }
  return static_cast<LONGLONG>(disk.f_bavail * disk.f_frsize);
}

int HlpResizeFile(const TextArg& path, LONGLONG distance, DWORD mode) {
  sys::File file;
  if (!file.Open(path.Native(), {.write = true, .share = false})) return 0;
  const std::optional<ULONGLONG> old_size = file.Size();
  if (!old_size) return 0;
  LONGLONG size = static_cast<LONGLONG>(*old_size);
  if (mode == kResizeTo) size = distance;
  if (mode == kShrinkBy) size -= distance;
  if (mode == kGrowBy) size += distance;
  return size >= 0 && file.SetSize(size);
}

int HlpCreateFolder(const TextArg& path) {
  return sys::MakeFolder(WithoutEndSeparator(path));
}

void HlpGetTempFolder(TextOut folder) {
  folder.SetNative(sys::TempFolder());
}

int HlpDeleteTree(const TextArg& folder) {
  const std::string path = WithoutEndSeparator(folder);
  if (path.empty()) return 0;
  if (std::filesystem::is_symlink(path)) return sys::DeleteFile(path);
  DeleteContent(path);
  sys::RemoveFolder(path);
  return !sys::FileExists(path);
}

int HlpDeleteFiles(const TextArg& folder, bool remove_folder) {
  const std::string path = folder.Native();
  const auto entries = sys::FindFiles(path, "*");
  if (!entries) return 0;
  bool deleted = true;
  for (const sys::FoundFile& entry : *entries) {
    if (!IsRealFolder(entry) && !sys::DeleteFile(sys::JoinPath(path, entry.name))) deleted = false;
  }
  return deleted && (!remove_folder || sys::RemoveFolder(path));
}

int HlpWaitForFile(const TextArg& path, DWORD milliseconds) {
  const DWORD start = sys::TickCount();
  while (!HlpFileExists(path)) {
    if (sys::TickCount() - start >= milliseconds) return 0;
    sys::Sleep(500);
  }
  return 1;
}

}  // namespace util
