#include "tests/bench/process_watch.h"

#include <algorithm>
#include <cstdio>
#include <span>

#include "platform/system/installation.h"
#include "platform/system/layout.h"
#include "platform/testing/processes.h"

namespace suite_testing {
namespace {

namespace fs = std::filesystem;

// By so much the least that a process had at the end may exceed the most that it had at the beginning. A heap settles
// slowly.
constexpr struct {
  const char* name;
  long slack;
} kMeasures[] = {{"kB", 512}, {"descriptors", 0}, {"threads", 0}};

fs::path FolderOf(pid_t process) {
  return fs::path("/proc") / std::to_string(process);
}

long NumberBehind(const std::string& status, std::string_view name) {
  const size_t at = status.find(name);
  return at == status.npos ? 0 : std::atol(status.c_str() + at + name.size());
}

}  // namespace

std::vector<Process> RunningPrograms() {
  std::vector<Process> programs;
  for (const pid_t process : testing_support::ProcessesOf(sys::InstallationFolder())) {
    std::error_code gone;
    const fs::path file = fs::read_symlink(FolderOf(process) / "exe", gone);
    if (file.parent_path() == sys::ProgramFolder()) programs.emplace_back(file.filename(), process);
  }
  return programs;
}

void ProcessWatch::Sample() {
  ++rounds_;
  for (const auto& program : RunningPrograms()) {
    const fs::path folder = FolderOf(program.second);
    const std::string status = sys::ReadWholeFile(folder / "status").value_or("");
    std::error_code gone;
    long descriptors = 0;
    for (fs::directory_iterator at(folder / "fd", gone); at != fs::directory_iterator(); at.increment(gone))
      ++descriptors;
    samples_[program].push_back({NumberBehind(status, "RssAnon:") + NumberBehind(status, "VmSwap:"), descriptors,
                                 NumberBehind(status, "Threads:")});
  }
}

bool ProcessWatch::Report() const {
  bool is_steady = true, has_one_lasted = false;
  for (const auto& [program, samples] : samples_) {
    const size_t third = samples.size() / 3;
    if (third == 0 || samples.size() < rounds_) continue;
    has_one_lasted = true;
    std::printf("  %-18s", program.first.c_str());
    for (size_t i = 0; i < std::size(kMeasures); ++i) {
      const auto range = [i](std::span<const Usage> part) {
        const auto [least, most] = std::ranges::minmax(part, {}, [i](const Usage& usage) { return usage[i]; });
        return std::pair(least[i], most[i]);
      };
      const auto early = range(std::span(samples).first(third)), late = range(std::span(samples).last(third));
      const bool has_grown = late.first > early.second + kMeasures[i].slack;
      std::printf("  %ld-%ld, then %ld-%ld %s%s;", early.first, early.second, late.first, late.second,
                  kMeasures[i].name, has_grown ? " (GROWN)" : "");
      is_steady &= !has_grown;
    }
    std::puts("");
  }
  return is_steady && has_one_lasted;
}

}  // namespace suite_testing
