// What the benchmarks of lists print: the milliseconds of each step for two lengths.
#pragma once

#include <array>
#include <cstdio>

namespace console {

// The last two steps are the save, and SQLite's own work in it.
template <size_t kSteps>
void PrintGrowth(const char* const (&names)[kSteps], size_t short_length, const std::array<double, kSteps>& few,
                 size_t long_length, const std::array<double, kSteps>& many) {
  std::printf("%-14s %9zu %9zu   growth (at most 15)\n", "ms for", short_length, long_length);
  for (size_t step = 0; step < kSteps; ++step)
    std::printf("%-14s %9.3f %9.3f %8.1f\n", names[step], few[step], many[step], many[step] / few[step]);
  constexpr size_t kSave = kSteps - 2, kDirectSave = kSteps - 1;
  std::printf("save / SQLite  %9.1f %9.1f   (at most 3)\n", few[kSave] / few[kDirectSave],
              many[kSave] / many[kDirectSave]);
}

}  // namespace console
