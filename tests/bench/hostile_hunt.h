// Looks for mails that cost far more than their size, with all filters on.
#pragma once

#include <string>

namespace suite_testing {

// Tries each piece in each place (hostile_shapes.h) whose names hold the word; or, where minutes are given, pairs of
// pieces at random for so long. Prints what takes over a second for each MB, grows faster than its size, ends the scan
// host or never arrives. Whether there was none.
bool Hunt(const std::string& word, double minutes, unsigned seed);

}  // namespace suite_testing
