// Regular expressions over UTF-16 text, in Perl syntax. Each unit is one character, half a surrogate pair too, so every
// position is one in the text itself. Letters, digits and blanks are those of ASCII, whatever the locale.
#pragma once

#include <memory>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "platform/text/types.h"

namespace text {

// The pattern is no regular expression.
class PLATFORM_API BadPattern : public std::runtime_error {
  using runtime_error::runtime_error;
};

// A search took too many steps and was given up: whether the text matches isn't known.
class PLATFORM_API TooComplex : public std::runtime_error {
  using runtime_error::runtime_error;
};

struct RegexGroup {
  size_t begin = std::u16string_view::npos;  // npos when the group took no part in the match
  size_t end = std::u16string_view::npos;

  bool matched() const { return begin != std::u16string_view::npos; }
  std::u16string_view In(std::u16string_view text) const {
    return matched() ? text.substr(begin, end - begin) : std::u16string_view();
  }
};

// The whole match and then its groups.
using RegexMatch = std::vector<RegexGroup>;

class PLATFORM_API Regex {
 public:
  enum Option : DWORD {
    kIgnoreCase = 1,
    kDotMatchesLineBreaks = 2,
    kNeverEmpty = 4  // a match has at least one character
  };

  // Throws BadPattern.
  explicit Regex(std::u16string_view pattern, DWORD options = 0);

  // These may throw TooComplex.

  // The first match at or after `from`. What stands before `from` is seen by "^", "\b" and look-behind.
  bool Search(std::u16string_view text, RegexMatch* match = nullptr, size_t from = 0) const;
  bool MatchesWhole(std::u16string_view text) const;

  // The text with every match replaced. In the sed form "&" is the match and "\1" a group, in the Perl form "$&" and
  // "$1".
  enum class Form { kSed, kPerl };
  std::u16string ReplaceAll(std::u16string_view text, std::u16string_view replacement, Form form) const;

 private:
  struct Expression;
  std::shared_ptr<const Expression> expression_;
};

}  // namespace text
