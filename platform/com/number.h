// The widest form of a number, in which a value passes from one type of a VARIANT to another.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "platform/text/types.h"

namespace com {

using Wide = __int128;

// Whole numbers, currency and decimals are exact: `digits` / 10^`scale`. All others are reals.
struct Number {
  bool is_exact = true;
  Wide digits = 0;
  int scale = 0;
  double real = 0;
  int precision = 15;  // significant digits of the real

  static Number Exact(Wide digits, int scale = 0) { return {.digits = digits, .scale = scale}; }
  static Number Real(double value, int precision = 15) {
    return {.is_exact = false, .real = value, .precision = precision};
  }

  bool IsZero() const { return is_exact ? digits == 0 : real == 0; }
  double ToReal() const;
  // The number times 10^`places`, rounded half to even; nothing when that is too large.
  std::optional<Wide> ToWhole(int places = 0) const;
  // As an exact number with at most 28 places, a real with its significant digits only; nothing when it is too large.
  std::optional<Number> ToDecimal() const;
  std::string ToText() const;
};

// Reads a number as people write it in US English: "-1,234.50", "$5", "(12)", "5-", "1.5E+3". `too_large` tells a
// number that no type holds from a text that is none.
std::optional<Number> ParseNumber(std::u16string_view text, bool* too_large);

}  // namespace com
