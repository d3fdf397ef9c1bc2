// What a process remembers of files that it has waited for in vain. One piece of work may read a file dozens of times,
// over several connections; were each read to wait for a lock that somebody has forgotten, that would take minutes.
#pragma once

#include <chrono>
#include <string_view>

namespace ado::vain_waits {

using Duration = std::chrono::milliseconds;

// A reader has given up after so long. That is remembered for as long again, or until the file has been read.
void Note(std::string_view file, Duration waited);
void Forget(std::string_view file);

// Whether the wait of a reader with this patience has just been tried.
bool IsKnown(std::string_view file, Duration patience);

}  // namespace ado::vain_waits
