// Time and memory, as benchmarks measure them.
#pragma once

#include <algorithm>
#include <chrono>
#include <fstream>
#include <string>

namespace testing_support {

template <class Run>
double Milliseconds(Run run) {
  const auto start = std::chrono::steady_clock::now();
  run();
  return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
}

// The most memory, in kilobytes, that this process has had at a time since the last call of ForgetPeakMemory.
inline long PeakMemory() {
  std::ifstream status("/proc/self/status");
  for (std::string line; std::getline(status, line);) {
    if (line.starts_with("VmHWM:")) return std::stol(line.substr(6));
  }
  return 0;
}
inline void ForgetPeakMemory() {
  std::ofstream("/proc/self/clear_refs") << 5;
}

}  // namespace testing_support
