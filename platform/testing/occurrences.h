// How often a text stands in a log, a mail or a page.
#pragma once

#include <string_view>

namespace testing_support {

inline size_t Occurrences(std::string_view text, std::string_view part) {
  size_t count = 0;
  for (size_t at = text.find(part); at != text.npos; at = text.find(part, at + 1)) ++count;
  return count;
}

}  // namespace testing_support
