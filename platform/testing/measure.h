// Time and memory, as benchmarks measure them.
#pragma once

#include <time.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <fstream>
#include <string>
#include <vector>

namespace testing_support {

template <class Run>
double Milliseconds(Run run) {
  const auto start = std::chrono::steady_clock::now();
  run();
  return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
}

// Of this process's own work, so that other programs matter little.
template <class Run>
double ProcessorMilliseconds(Run run) {
  const auto now = [] {
    timespec time;
    clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &time);
    return double(time.tv_sec) * 1e3 + double(time.tv_nsec) / 1e6;
  };
  const double start = now();
  run();
  return now() - start;
}

template <class Run>
double LeastProcessorMilliseconds(int rounds, Run run) {
  double least = ProcessorMilliseconds(run);
  while (--rounds > 0) least = std::min(least, ProcessorMilliseconds(run));
  return least;
}

inline double Median(std::vector<double> figures) {
  std::ranges::sort(figures);
  return figures[figures.size() / 2];
}

// The most memory, in kilobytes, that a process has had at a time, this one since the last call of ForgetPeakMemory.
inline long PeakMemory(pid_t process = getpid()) {
  std::ifstream status("/proc/" + std::to_string(process) + "/status");
  for (std::string line; std::getline(status, line);) {
    if (line.starts_with("VmHWM:")) return std::stol(line.substr(6));
  }
  return 0;
}
inline void ForgetPeakMemory() {
  std::ofstream("/proc/self/clear_refs") << 5;
}

}  // namespace testing_support
