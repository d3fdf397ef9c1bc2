// What can be seen of a file without reading it. Two versions may carry the same time, but hardly all of this.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>

namespace bayesmod {

// Its place on the disk, its size, and when it and its entry were changed. Nothing for a file that isn't there.
using FileLook = std::optional<std::array<std::int64_t, 7>>;

FileLook LookAt(const std::u16string& path);

}  // namespace bayesmod
