// Patterns in which "*" stands for any characters and "?" for one.
#pragma once

#include <string_view>

namespace text {

// Units of the character that starts at `position`.
inline size_t CharacterLength(std::u16string_view text, size_t position) {
  const bool pair =
      (text[position] & 0xFC00) == 0xD800 && position + 1 < text.size() && (text[position + 1] & 0xFC00) == 0xDC00;
  return pair ? 2 : 1;
}

// Of the whole text; case counts. When a character doesn't fit, the last "*" takes one more, so the steps are at most
// the product of the two lengths.
inline bool MatchesGlob(std::u16string_view text, std::u16string_view pattern) {
  size_t at = 0, in_pattern = 0;
  size_t star = pattern.npos, star_end = 0;  // the last "*", and the end of what it has taken
  while (at < text.size()) {
    if (in_pattern < pattern.size() && pattern[in_pattern] == '*') {
      star = in_pattern++;
      star_end = at;
    } else if (in_pattern < pattern.size() && pattern[in_pattern] == '?') {
      at += CharacterLength(text, at);
      ++in_pattern;
    } else if (in_pattern < pattern.size() && pattern[in_pattern] == text[at]) {
      ++at;
      ++in_pattern;
    } else if (star != pattern.npos) {
      star_end += CharacterLength(text, star_end);
      at = star_end;
      in_pattern = star + 1;
    } else {
      return false;
    }
  }
  return pattern.find_first_not_of('*', in_pattern) == pattern.npos;
}

}  // namespace text
