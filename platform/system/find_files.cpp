// Searching a folder by pattern.
#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>
#include <tuple>

#include "platform/system/clock.h"
#include "platform/system/error.h"
#include "platform/system/file.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"
#include "platform/text/glob.h"

namespace sys {
namespace {

// Both arguments must be case-folded by the caller, since nothing is folded here. The pattern *.*
// stands for all names, so that "readme", which has no dot, is found too.
bool MatchesFolded(std::u16string_view name, std::u16string_view pattern) {
  return pattern == u"*.*" || text::MatchesGlob(name, pattern);
}

text::FileTime TimeOf(const statx_timestamp& time) {
  return FileTimeOf(time.tv_sec, time.tv_nsec);
}

// Nothing when the entry has gone since it was listed.
std::optional<FoundFile> Describe(int folder, const char* name) {
  constexpr unsigned kFields = STATX_BASIC_STATS | STATX_BTIME;
  struct statx status;
  // The first look does not follow a link, as only so can is_link be told.
  if (statx(folder, name, AT_SYMLINK_NOFOLLOW, kFields, &status) != 0) return std::nullopt;
  const bool is_link = S_ISLNK(status.stx_mode);
  if (is_link) {
    struct statx target;
    // For a link, the target's type, size and times take over. When the target can't be reached,
    // the link's own stay, so it is listed as a link that is no folder.
    if (statx(folder, name, 0, kFields, &target) == 0) status = target;
  }
  // Not every file system keeps the time of creation.
  const bool has_birth = status.stx_mask & STATX_BTIME;
  return FoundFile{.name = name,
                   .is_folder = S_ISDIR(status.stx_mode),
                   .is_link = is_link,
                   .size = status.stx_size,
                   .created = TimeOf(has_birth ? status.stx_btime : status.stx_mtime),
                   .accessed = TimeOf(status.stx_atime),
                   .written = TimeOf(status.stx_mtime)};
}

}  // namespace

std::optional<std::vector<FoundFile>> FindFiles(const std::string& folder, std::string_view pattern) {
  const std::unique_ptr<DIR, int (*)(DIR*)> entries(opendir(folder.c_str()), closedir);
  if (!entries) {
    // A missing folder is reported as a missing path; other failures go through ErrorOfErrno.
    SetLastError(errno == ENOENT ? ERROR_PATH_NOT_FOUND : ErrorOfErrno(errno));
    return std::nullopt;
  }
  const std::u16string folded_pattern = text::FoldCase(text::FromUtf8(pattern));
  std::vector<std::pair<std::u16string, FoundFile>> found;
  for (;;) {
    // readdir returns null both at the end and on failure, and only errno tells them apart. It is
    // cleared each time because the work on the entry before may have left it set.
    errno = 0;
    const dirent* entry = readdir(entries.get());
    if (!entry) break;
    const std::string_view name = entry->d_name;
    if (name == "." || name == "..") continue;
    std::u16string folded = text::FoldCase(text::FromUtf8(name));
    if (!MatchesFolded(folded, folded_pattern)) continue;
    if (auto file = Describe(dirfd(entries.get()), entry->d_name)) found.emplace_back(std::move(folded), *file);
  }
  if (errno != 0) {
    FailWithErrno();
    return std::nullopt;
  }
  // readdir gives no order. Names that differ only in case have equal folded forms, so the exact
  // name decides between them and the result is the same each time.
  std::sort(found.begin(), found.end(), [](const auto& a, const auto& b) {
    return std::tie(a.first, a.second.name) < std::tie(b.first, b.second.name);
  });
  std::vector<FoundFile> files;
  files.reserve(found.size());
  for (auto& [folded, file] : found) files.push_back(std::move(file));
  return files;
}

bool MatchesPattern(std::string_view name, std::string_view pattern) {
  return MatchesFolded(text::FoldCase(text::FromUtf8(name)), text::FoldCase(text::FromUtf8(pattern)));
}

}  // namespace sys
