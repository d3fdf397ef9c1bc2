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

constexpr size_t kParts = 4;  // of the time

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

struct Range {
  long least, middle, most;
};

// A leak adds about as much in each part of the time as in any other.
bool GoesOnGrowing(std::span<const Range, kParts> parts, long slack) {
  const long growth = parts.back().middle - parts.front().middle;
  const auto adds_little = [&](const Range& part, const Range& next) {
    return (next.middle - part.middle) * 2 * long(kParts) < growth;
  };
  return parts.back().least > parts.front().most + slack &&
         std::ranges::adjacent_find(parts, adds_little) == parts.end();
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
    const size_t size = samples.size() / kParts;
    if (size == 0 || samples.size() < rounds_) continue;
    has_one_lasted = true;
    std::printf("  %-18s", program.first.c_str());
    for (size_t i = 0; i < std::size(kMeasures); ++i) {
      std::array<Range, kParts> parts;
      for (size_t part = 0; part < kParts; ++part) {
        std::vector<long> values;
        for (const Usage& usage : std::span(samples).subspan(part * size, size)) values.push_back(usage[i]);
        std::ranges::sort(values);
        parts[part] = {values.front(), values[size / 2], values.back()};
      }
      const bool grows = GoesOnGrowing(parts, kMeasures[i].slack);
      std::printf("  %ld-%ld, then %ld-%ld %s%s;", parts.front().least, parts.front().most, parts.back().least,
                  parts.back().most, kMeasures[i].name, grows ? " (GROWS)" : "");
      is_steady &= !grows;
    }
    std::puts("");
  }
  return is_steady && has_one_lasted;
}

}  // namespace suite_testing
