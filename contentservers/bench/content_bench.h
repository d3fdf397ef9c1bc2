// What the content servers' figures have in common: how the time grows with the input, for ordinary and hostile input.
#pragma once

#include <functional>
#include <span>
#include <string>

#include "platform/testing/repeat.h"

namespace content_bench {

struct Shape {
  const char* name;
  std::string (*make)(size_t size);  // about that many bytes
};

// Makes ready for an input, and returns what is to be measured.
using Prepare = std::function<std::function<void()>(const std::string& input)>;

// Milliseconds of the processor in the fastest round, since all else is what the machine did beside it. `tidy` follows
// each round and does not count.
double Measure(
    const std::function<void()>& run, const std::function<void()>& tidy = [] {});

// Prints the time for 0.1, 1 and 10 MB of each shape. False when it grows faster than it should.
bool PrintGrowth(const char* component, std::span<const Shape> shapes, const Prepare& prepare);

using testing_support::RepeatUpTo;

// Each component prints its figures, and returns whether they are as they should be.
bool MeasureRetriever();
bool MeasureScriptCleaner();
bool MeasureScrubber();

}  // namespace content_bench
