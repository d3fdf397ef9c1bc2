#include "platform/system/append_lines.h"

#include <sys/stat.h>
#include <unistd.h>

#include "platform/system/error.h"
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

LineFile::LineFile(std::string path, ULONGLONG size_limit, DWORD mode)
    : path_(std::move(path)), size_limit_(size_limit), mode_(mode), lock_(text::FromUtf8(path_)) {}

// Another process may have put a new file in the place of the one that is open.
std::optional<ULONGLONG> LineFile::Open() {
  struct stat named, open;
  if (file_.is_open() && stat(path_.c_str(), &named) == 0 && fstat(file_.descriptor(), &open) == 0 &&
      named.st_ino == open.st_ino && named.st_dev == open.st_dev) {
    return ULONGLONG(open.st_size);
  }
  const OpenOptions options = {.disposition = Disposition::kOpenAlways, .write = true, .append = true, .mode = mode_};
  if (!file_.Open(path_, options)) return std::nullopt;
  return file_.Size();
}

bool LineFile::Append(std::string_view lines) {
  const std::lock_guard guard(lock_);
  std::optional<ULONGLONG> size = Open();
  if (size && size_limit_ != 0 && *size != 0 && *size + lines.size() > size_limit_) {
    if (!MoveFile(path_, BackupOf(path_), true)) return false;
    size = Open();
  }
  if (!size) return false;
  if ((!EndsInsideLine(file_, *size) || file_.Write("\n")) && file_.Write(lines)) return true;
  const DWORD error = LastError();
  file_.SetSize(*size);
  SetLastError(error);
  return false;
}

}  // namespace sys
