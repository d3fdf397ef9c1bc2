// What a page may cost beside being read once: so many steps for each of its characters. Behind the last of them nobody
// asks what is hidden, and all text counts as seen.
#pragma once

#include <algorithm>
#include <cstddef>

namespace html {

class Steps {
 public:
  void AddFor(size_t characters) {
    if (are_left()) left_ += characters * kForEach;
  }
  // False when they are used up.
  bool Take(size_t steps) {
    left_ -= std::min(left_, steps);
    return are_left();
  }
  bool are_left() const { return left_ > 0; }

 private:
  static constexpr size_t kForEach = 50;
  size_t left_ = 200'000;
};

}  // namespace html
