/*
 * Finds the folder that the process works in and derives the other places from it. The answer is
 * worked out at the first question, in Known, and then kept in one State under its lock until
 * SetInstallationFolder changes or clears it. The path functions build on InstallationFolder and
 * ProgramFolder, and ask again at each call, so they follow such a change.
 */
#include "platform/system/installation.h"

#include <sys/stat.h>
#include <unistd.h>

#include <climits>
#include <cstdlib>
#include <filesystem>

#include "platform/system/file.h"
#include "platform/system/layout.h"
#include "platform/system/path.h"
#include "platform/system/per_installation.h"
#include "platform/text/compare.h"

namespace sys {
namespace {

constexpr char kHomeVariable[] = "QUILLON_HOME";
constexpr char kData[] = "data", kPrograms[] = "programs";

// Goes up with each SetInstallationFolder. It is atomic because it is read without the lock of
// State.
std::atomic<DWORD> installation_number = 0;

struct State {
  std::mutex lock;
  std::string folder;  // empty until it is asked for
  // This and is_shared mean something only while `folder` is not empty.
  std::string programs;
  bool is_shared = false;
};

// Never destroyed: logs and registry still ask while the process ends.
State& TheState() {
  static State& state = *new State;
  return state;
}

std::string ProgramFile() {
  char path[PATH_MAX];
  // readlink writes no terminating zero, so the length bounds the text. On failure the result is
  // empty.
  const ssize_t length = readlink("/proc/self/exe", path, sizeof path);
  std::string_view file(path, length > 0 ? length : 0);
  // What the kernel adds when an update has put another program in its place.
  constexpr std::string_view kReplaced = " (deleted)";
  if (file.ends_with(kReplaced)) file.remove_suffix(kReplaced.size());
  return std::string(file);
}

// Works on the text alone: "/a/b/../c/" becomes "/a/c", and symbolic links are not resolved.
std::string Absolute(const std::string& folder) {
  std::error_code error;
  std::string path = std::filesystem::absolute(folder, error).lexically_normal().string();
  while (path.size() > 1 && path.back() == '/') path.pop_back();
  return path;
}

// The folder `other` beside one that is named `name`, or else that folder itself.
std::string Beside(const std::string& folder, std::string_view name, std::string_view other) {
  const std::string sibling = JoinPath(FolderOf(folder), other);
  return FileNameOf(folder) == name && FolderExists(sibling) ? sibling : folder;
}

// The caller holds the lock of `state`.
void Enter(State& state, std::string folder) {
  struct stat status = {};
  // The group needs all its rights and the set-group-ID bit, and others may neither read nor
  // write. Their right to pass is not in the mask, so 2771 counts like 2770, but 2775 does not.
  state.is_shared = stat(folder.c_str(), &status) == 0 &&
                    (status.st_mode & (S_ISGID | S_IRWXG | S_IROTH | S_IWOTH)) == (S_ISGID | S_IRWXG);
  // Holds for the whole process: only the rights of others are still taken from new files, so
  // those of the group survive.
  if (state.is_shared) umask(S_IRWXO);
  state.programs = Beside(folder, kData, kPrograms);
  state.folder = std::move(folder);
}

template <class Value>
Value Known(Value State::*member) {
  // Returns a copy made under the lock, so another thread may change the folder right after.
  State& state = TheState();
  std::lock_guard guard(state.lock);
  if (state.folder.empty()) {
    const char* home = std::getenv(kHomeVariable);
    // A program in /srv/x/programs works in /srv/x/data if that exists, otherwise in its own
    // folder.
    Enter(state, home && *home ? Absolute(home) : Beside(FolderOf(ProgramFile()), kPrograms, kData));
  }
  return state.*member;
}

}  // namespace

std::string InstallationFolder() {
  return Known(&State::folder);
}

std::string ProgramFolder() {
  return Known(&State::programs);
}

DWORD ModeOfNewFile(DWORD mode) {
  // The owner's bits are copied to the group's place: 0600 becomes 0660, and 0644 becomes 0664.
  return Known(&State::is_shared) ? mode | (mode & S_IRWXU) >> 3 : mode;
}

DWORD InstallationNumber() {
  return installation_number.load(std::memory_order_relaxed);
}

void SetInstallationFolder(const std::string& folder) {
  State& state = TheState();
  std::lock_guard guard(state.lock);
  ++installation_number;
  if (folder.empty()) {
    // The next call of Known works the folder out anew. The variable has to go as well, or Known
    // would take the old folder from it.
    state.folder.clear();
    unsetenv(kHomeVariable);
  } else {
    Enter(state, Absolute(folder));
    // Children inherit the absolute form, which holds in whatever folder they run.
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
  // The name must be longer than the ending, so ".dll" alone is not cut down to nothing.
  if (library.size() > kOldEnding.size() &&
      text::EqualNoCaseAscii(library.substr(library.size() - kOldEnding.size()), kOldEnding)) {
    library.remove_suffix(kOldEnding.size());
  }
  std::string path = JoinPath(ProgramFolder(), library);
  if (!path.ends_with(kEnding)) path += kEnding;
  return path;
}

std::string PlaceOfCode(const std::string& path) {
  // With separate folders, only the file name of the path counts: /srv/x/data/a.so becomes
  // /srv/x/programs/a.so.
  return ProgramFolder() == InstallationFolder() ? path : JoinPath(ProgramFolder(), FileNameOf(path));
}

std::string ProgramPath() {
  return JoinPath(ProgramFolder(), FileNameOf(ProgramFile()));
}

}  // namespace sys
