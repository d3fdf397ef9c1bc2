#include "platform/system/append_lines.h"

#include <unistd.h>

#include <mutex>

#include "platform/system/error.h"
#include "platform/system/file.h"
#include "platform/system/named_mutex.h"
#include "platform/system/path.h"
#include "platform/text/convert.h"

namespace sys {
namespace {

std::string BackupOf(const std::string& path) {
  return path.substr(0, path.size() - ExtensionOf(path).size()) + "bak";
}

// A writer may have been killed in the middle of its line.
bool EndsInsideLine(const File& file, ULONGLONG size) {
  char last;
  return size > 0 && pread(file.descriptor(), &last, 1, off_t(size - 1)) == 1 && last != '\n';
}

}  // namespace

bool AppendLines(const std::string& path, std::string_view lines, ULONGLONG size_limit) {
  NamedMutex lock(text::FromUtf8(path));
  const std::lock_guard guard(lock);
  const OpenOptions options = {
      .disposition = Disposition::kOpenAlways, .write = true, .append = true, .mode = kGroupFile};
  File file;
  if (!file.Open(path, options)) return false;
  ULONGLONG size = file.Size().value_or(0);
  if (size_limit != 0 && size != 0 && size + lines.size() > size_limit) {
    if (!MoveFile(path, BackupOf(path), true) || !file.Open(path, options)) return false;
    size = 0;
  }
  if ((!EndsInsideLine(file, size) || file.Write("\n")) && file.Write(lines)) return true;
  const DWORD error = LastError();
  file.SetSize(size);
  SetLastError(error);
  return false;
}

}  // namespace sys
