// Long texts out of a short one.
#pragma once

#include <string>
#include <string_view>

namespace testing_support {

inline std::string Repeat(std::string_view part, size_t times) {
  std::string text;
  text.reserve(part.size() * times);
  while (times-- > 0) text += part;
  return text;
}

// Whole parts, until the size is reached.
inline std::string RepeatUpTo(std::string_view part, size_t size) {
  return Repeat(part, (size + part.size() - 1) / part.size());
}

}  // namespace testing_support
