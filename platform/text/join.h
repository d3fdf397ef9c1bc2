// Several texts as one, with a separator between them.
#pragma once

#include <functional>
#include <string>

namespace text {

// `to_text` is a function or a member that gives an item's text.
template <class Items, class Char, class ToText = std::identity>
std::basic_string<Char> Join(const Items& items, const Char* separator, ToText to_text = {}) {
  std::basic_string<Char> joined;
  bool is_first = true;
  for (const auto& item : items) {
    if (!is_first) joined += separator;
    joined += std::invoke(to_text, item);
    is_first = false;
  }
  return joined;
}

}  // namespace text
