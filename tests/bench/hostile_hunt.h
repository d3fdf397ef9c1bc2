// Looks for mails that cost far more than their size, with all filters on.
#pragma once

#include <string>

namespace suite_testing {

// Tries each piece in each place (hostile_shapes.h) whose names hold the word; or, where minutes are given, pairs of
// pieces at random for so long. Prints what takes over a second for each MB, grows faster than its size, or can't be
// scanned. Whether there was none.
//
// The filters work in this process, which is fast and can have a sanitizer; what ends them ends it. On a server each
// mail takes its whole way to the mailbox.
bool Hunt(const std::string& word, double minutes, unsigned seed, bool on_server);

}  // namespace suite_testing
