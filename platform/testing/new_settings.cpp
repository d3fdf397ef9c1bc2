#include "platform/testing/new_settings.h"

#include <filesystem>

#include "platform/ado/relocation.h"
#include "platform/system/registry.h"

namespace fs = std::filesystem;

namespace testing_support {
namespace {

void NameNewPlace(const fs::path& file, const std::string& folder) {
  constexpr std::string_view kOld = QUILLON_NEW_INSTALLATION;
  const auto rewrite = [&](std::string text) {
    for (size_t at = 0; (at = text.find(kOld, at)) != text.npos; at += folder.size())
      text.replace(at, kOld.size(), folder);
    return text;
  };
  ado::RewritePaths(file, std::string(kOld), rewrite, ado::Lasting::kNo);
}

}  // namespace

void TakeNewSettings(const std::string& folder) {
  std::error_code missing;
  for (const fs::directory_entry& entry : fs::directory_iterator(QUILLON_NEW_INSTALLATION, missing)) {
    const fs::path file = folder / entry.path().filename();
    if (file.filename() == "spamscore" || file.filename() == "Data" || file.filename() == "reporter")
      fs::copy(entry.path(), file, fs::copy_options::recursive);
    if (!entry.is_regular_file() || entry.is_symlink()) continue;
    fs::copy_file(entry.path(), file);
  }
  for (const fs::directory_entry& entry : fs::recursive_directory_iterator(folder)) {
    const fs::path& file = entry.path();
    if (file.filename() == sys::kRegistryFile || file.extension() == ".mdb") NameNewPlace(file, folder);
  }
}

}  // namespace testing_support
