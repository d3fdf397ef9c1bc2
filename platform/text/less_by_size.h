// An order for containers of texts that are long or begin alike: few of them need to be looked into.
#pragma once

#include <cstring>
#include <string_view>

namespace text {

struct LessBySize {
  using is_transparent = void;
  bool operator()(std::u16string_view a, std::u16string_view b) const {
    return a.size() != b.size() ? a.size() < b.size() : std::memcmp(a.data(), b.data(), a.size() * sizeof a[0]) < 0;
  }
};

}  // namespace text
