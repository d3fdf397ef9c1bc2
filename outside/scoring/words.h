// Taking apart the lines of rule files, indexes and options.
#pragma once

#include <charconv>
#include <optional>
#include <string_view>
#include <vector>

#include "platform/text/compare.h"

namespace scoring {

constexpr std::string_view kBlanks = " \t\r\n";

// Takes what stands before the next separator, and that separator, from the front. The result is trimmed.
inline std::string_view TakeUntil(std::string_view* rest, std::string_view separators) {
  const std::string_view piece = rest->substr(0, rest->find_first_of(separators));
  rest->remove_prefix(std::min(piece.size() + 1, rest->size()));
  return text::Trim(piece);
}

inline std::string_view TakeWord(std::string_view* rest) {
  *rest = text::Trim(*rest);
  return TakeUntil(rest, kBlanks);
}

// The pieces that are not empty.
inline std::vector<std::string_view> Split(std::string_view text, std::string_view separators) {
  std::vector<std::string_view> pieces;
  while (!text.empty()) {
    if (const std::string_view piece = TakeUntil(&text, separators); !piece.empty()) pieces.push_back(piece);
  }
  return pieces;
}

// Nothing unless the whole text is a decimal number between the two.
inline std::optional<int> NumberIn(std::string_view text, int least, int most) {
  int number = 0;
  const auto [end, error] = std::from_chars(text.begin(), text.end(), number);
  if (error != std::errc() || end != text.end() || number < least || number > most) return std::nullopt;
  return number;
}

}  // namespace scoring
