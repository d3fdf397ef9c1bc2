#include "platform/system/installation.h"

#include <unistd.h>

#include <climits>
#include <cstdlib>
#include <filesystem>

#include "platform/system/path.h"
#include "platform/text/compare.h"

namespace sys {
namespace {

constexpr char kHomeVariable[] = "QUILLON_HOME";

struct State {
  std::mutex lock;
  std::string folder;  // empty until it is asked for
};

// Never destroyed: logs and registry still ask while the process ends.
State& TheState() {
  static State& state = *new State;
  return state;
}

std::string ProgramFile() {
  char path[PATH_MAX];
  const ssize_t length = readlink("/proc/self/exe", path, sizeof path);
  std::string_view file(path, length > 0 ? length : 0);
  // What the kernel adds when an update has put another program in its place.
  constexpr std::string_view kReplaced = " (deleted)";
  if (file.ends_with(kReplaced)) file.remove_suffix(kReplaced.size());
  return std::string(file);
}

std::string Absolute(const std::string& folder) {
  std::error_code error;
  std::string path = std::filesystem::absolute(folder, error).lexically_normal().string();
  while (path.size() > 1 && path.back() == '/') path.pop_back();
  return path;
}

}  // namespace

std::string InstallationFolder() {
  State& state = TheState();
  std::lock_guard guard(state.lock);
  if (state.folder.empty()) {
    const char* home = std::getenv(kHomeVariable);
    state.folder = home && *home ? Absolute(home) : FolderOf(ProgramFile());
  }
  return state.folder;
}

void SetInstallationFolder(const std::string& folder) {
  State& state = TheState();
  std::lock_guard guard(state.lock);
  if (folder.empty()) {
    state.folder.clear();
    unsetenv(kHomeVariable);
  } else {
    state.folder = Absolute(folder);
    setenv(kHomeVariable, state.folder.c_str(), 1);
  }
}

std::string LogFolder() {
  return JoinPath(InstallationFolder(), "log");
}

std::string TempFolder() {
  return JoinPath(InstallationFolder(), "temp");
}

std::string RunFolder() {
  return JoinPath(InstallationFolder(), "run");
}

std::string ModulePath(std::string_view library) {
  constexpr std::string_view kOldEnding = ".dll";
  constexpr std::string_view kEnding = ".so";
  if (library.size() > kOldEnding.size() &&
      text::EqualNoCaseAscii(library.substr(library.size() - kOldEnding.size()), kOldEnding)) {
    library.remove_suffix(kOldEnding.size());
  }
  std::string path = JoinPath(InstallationFolder(), library);
  if (!path.ends_with(kEnding)) path += kEnding;
  return path;
}

std::string ProgramPath() {
  return JoinPath(InstallationFolder(), FileNameOf(ProgramFile()));
}

}  // namespace sys
