// Files as the suite opens them: with a disposition, and with sharing that is real between its processes. Operations
// that fail return false (or nothing) and set sys::LastError.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/text/date.h"
#include "platform/text/types.h"

namespace sys {

enum class Disposition : DWORD {
  kCreateNew = 1,
  kCreateAlways = 2,
  kOpenExisting = 3,
  kOpenAlways = 4,
  kTruncateExisting = 5
};

struct OpenOptions {
  Disposition disposition = Disposition::kOpenExisting;
  bool read = true;
  bool write = false;
  bool append = false;  // every write goes to the end, whoever else writes
  bool share = true;    // false: fails with 32 while any other is open, and keeps others out
  bool delete_on_close = false;
  DWORD mode = 0600;  // of a new file; logs and lock files use kGroupFile
};
constexpr DWORD kGroupFile = 0660;

class PLATFORM_API File {
 public:
  File() = default;
  File(File&& other) noexcept;
  File& operator=(File&& other) noexcept;
  ~File() { Close(); }

  bool Open(const std::string& path, const OpenOptions& options);
  // A new file without a name, for reading and writing: nothing of it stays, whatever becomes of the process.
  bool OpenUnnamed(const std::string& folder);
  void Close();
  bool is_open() const { return descriptor_ >= 0; }
  int descriptor() const { return descriptor_; }
  const std::string& path() const { return path_; }

  // Bytes read, fewer only at the end; nothing on an error.
  std::optional<size_t> Read(void* data, size_t size);
  // All or nothing of it counts: false unless everything was written.
  bool Write(const void* data, size_t size);
  bool Write(std::string_view data) { return Write(data.data(), data.size()); }

  std::optional<ULONGLONG> Seek(LONGLONG distance, int whence);  // SEEK_SET, SEEK_CUR, SEEK_END
  std::optional<ULONGLONG> Size() const;
  bool SetSize(ULONGLONG size);
  bool Flush();  // to the disk

 private:
  int descriptor_ = -1;
  bool delete_on_close_ = false;
  std::string path_;
};

PLATFORM_API std::optional<std::string> ReadWholeFile(const std::string& path);

// Written beside its place, flushed, and renamed over it: readers see the old content or the new. An existing file's
// owner and mode stay; `mode` is that of a new one.
PLATFORM_API bool ReplaceFile(const std::string& path, std::string_view content, DWORD mode = 0600);

PLATFORM_API bool FileExists(const std::string& path);  // a file or a folder
PLATFORM_API bool FolderExists(const std::string& path);
PLATFORM_API std::optional<ULONGLONG> FileSize(const std::string& path);
// Whether the folder's disk takes a new file of that size, and then still has the room that the work on all others
// needs.
PLATFORM_API bool HasRoomFor(ULONGLONG size, const std::string& folder);
PLATFORM_API std::optional<text::FileTime> LastWriteTime(const std::string& path);
PLATFORM_API bool DeleteFile(const std::string& path);
PLATFORM_API bool MakeFolder(const std::string& path);    // 0700; the parent must exist
PLATFORM_API bool RemoveFolder(const std::string& path);  // an empty one

// Without `replace` it fails with 183 when the target exists, and never overwrites. A file may go to another disk; it
// is complete there before the original is removed.
PLATFORM_API bool MoveFile(const std::string& from, const std::string& to, bool replace);

// Of a symbolic link, all but the name and `is_link` is that of its target, as long as there is one.
struct FoundFile {
  std::string name;
  bool is_folder;
  bool is_link;
  ULONGLONG size;
  text::FileTime created;
  text::FileTime accessed;
  text::FileTime written;
};

// The entries of a folder that match a pattern with * and ?, without regard to case, sorted by folded name. Hidden
// files are included, "." and ".." never; "*.*" matches every name. Nothing when the folder cannot be read.
PLATFORM_API std::optional<std::vector<FoundFile>> FindFiles(const std::string& folder, std::string_view pattern);
PLATFORM_API bool MatchesPattern(std::string_view name, std::string_view pattern);

// Programs call it at their start: a conversion may hold a thousand open files.
PLATFORM_API void RaiseFileLimit();

}  // namespace sys
