/*
 * Checks and builds file names for the exchange between servers, and deletes files by pattern.
 */
#include "jobs/jobslib/files.h"

#include <climits>

#include "jobs/jobslib/settings.h"
#include "platform/system/guid.h"
#include "platform/system/path.h"
#include "platform/text/convert.h"

namespace jobs {

// The test for a leading dot also turns away "." and "..".
bool IsBareName(std::string_view name) {
  return !name.empty() && name.size() <= NAME_MAX && name[0] != '.' && sys::PlainFileName(name) == name;
}

std::string CheckedHostName() {
  std::string name = GetLocalHostName();
  if (!IsServerName(name)) throw std::runtime_error("a server's name has only letters, digits and .-_: " + name);
  return name;
}

// Searching for both characters keeps a dot in a folder's name from passing for the extension:
// "a.b/list" becomes "a.b/list_<server>", and "list.tar.gz" becomes "list.tar_<server>.gz".
std::string WithHostName(std::string file_name) {
  const size_t last = file_name.find_last_of("./");
  const size_t at = last != file_name.npos && file_name[last] == '.' ? last : file_name.size();
  return file_name.insert(at, "_" + CheckedHostName());
}

std::string NewUniqueName() {
  const std::string guid = text::ToUtf8(sys::GuidText(sys::NewGuid()));
  return guid.substr(1, guid.size() - 2);
}

// Stops at the first file that cannot be deleted, leaving the later ones in place.
bool DeleteFiles(const std::string& folder, std::string_view pattern) {
  const auto files = sys::FindFiles(folder, pattern);
  return files && std::ranges::all_of(*files, [&](const sys::FoundFile& file) {
           return file.is_folder || sys::DeleteFile(sys::JoinPath(folder, file.name));
         });
}

}  // namespace jobs
