#include "platform/testing/installation.h"

#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <system_error>

#include "platform/system/installation.h"
#include "platform/testing/new_settings.h"

namespace fs = std::filesystem;

namespace testing_support {
namespace {

// Libraries and programs of the build are shared by links.
void LinkPrograms(const fs::path& folder) {
  std::error_code missing;
  for (const fs::directory_entry& entry : fs::directory_iterator(QUILLON_INSTALLATION, missing)) {
    const fs::path file = entry.path();
    if (!entry.is_regular_file() || access(file.c_str(), X_OK) != 0) continue;
    fs::create_symlink(file, folder / file.filename());
  }
}

}  // namespace

TestInstallation::TestInstallation() {
  const char* home = std::getenv("QUILLON_HOME");
  previous_ = home ? home : "";
  folder_ = (fs::temp_directory_path() / "quillon-XXXXXX").string();
  if (!mkdtemp(folder_.data())) throw std::system_error(errno, std::generic_category(), folder_);
  const fs::path folder = folder_;
  for (const char* name : {"log", "temp", "run", "Data"}) fs::create_directory(folder / name);
  LinkPrograms(folder);
  TakeNewSettings(folder_);
  const fs::path settings = folder / sys::kRegistryKeyFile;
  if (!fs::exists(settings)) std::ofstream(settings) << "[registrykey]\nusekey=SOFTWARE\\Orvel\\QL15\n";
  sys::SetInstallationFolder(folder_);
}

TestInstallation::~TestInstallation() {
  sys::SetInstallationFolder(previous_);
  std::error_code error;
  // A service that is just ending may still write there.
  for (int i = 0; fs::remove_all(folder_, error), error && i < 100; ++i) usleep(10'000);
  if (error) fprintf(stderr, "%s stays behind: %s\n", folder_.c_str(), error.message().c_str());
}

}  // namespace testing_support
