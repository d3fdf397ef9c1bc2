/*
 * Times three components on growing inputs and exits with 0 only when all of them meet their
 * limits. For each shape, PrintGrowth makes an input of each size, has the component prepare a run
 * for it and lets Measure time that run. Its verdict rests on the ratio of the last two times
 * alone.
 */
#include "contentservers/bench/content_bench.h"

#include <cmath>
#include <cstdio>
#include <ctime>

namespace content_bench {
namespace {

constexpr size_t kSizes[] = {100'000, 1'000'000, 10'000'000};
constexpr int kRounds = 9;
constexpr int kFewestRounds = 3;
constexpr double kLongEnough = 1000;  // in milliseconds
constexpr double kMostGrowth = 13;    // from 1 to 10 MB

}  // namespace

double Measure(const std::function<void()>& run, const std::function<void()>& tidy) {
  double least = HUGE_VAL;
  double all = 0;
  // Three rounds run in any case; more follow until their sum reaches 1000 ms or nine are done. At
  // 400 ms a round it stops after three.
  for (int round = 0; round < kRounds && (round < kFewestRounds || all < kLongEnough); ++round) {
    const std::clock_t start = std::clock();
    run();
    const double time = double(std::clock() - start) * 1000 / CLOCKS_PER_SEC;
    tidy();
    all += time;
    least = std::min(least, time);
  }
  return least;
}

bool PrintGrowth(const char* component, std::span<const Shape> shapes, const Prepare& prepare) {
  std::printf("%-40s %9s %9s %9s   10 MB / 1 MB\n", component, "0.1 MB", "1 MB", "10 MB");
  bool all_met = true;
  for (const Shape& shape : shapes) {
    double times[std::size(kSizes)];
    for (size_t i = 0; i < std::size(kSizes); ++i) times[i] = Measure(prepare(shape.make(kSizes[i])));
    const double growth = times[2] / times[1];
    const bool is_met = growth <= kMostGrowth;
    std::printf("%-40s %6.2f ms %6.2f ms %6.2f ms   %.1f, at most %.0f: %s\n", shape.name, times[0], times[1], times[2],
                growth, kMostGrowth, is_met ? "met" : "MISSED");
    all_met = all_met && is_met;
  }
  return all_met;
}

}  // namespace content_bench

int main() {
  // The array is filled first, so a miss in one component does not keep the others from running.
  const bool results[] = {content_bench::MeasureRetriever(), content_bench::MeasureScriptCleaner(),
                          content_bench::MeasureScrubber()};
  return std::ranges::all_of(results, std::identity()) ? 0 : 1;
}
