/*
 * Reads numbers from text and converts them between a double and an exact form, in which `digits`
 * is divided by ten to the power of `scale`. ParseNumber stays exact while the digits fit a Wide
 * and there is no exponent, and falls back to a double otherwise. The conversions go through
 * decimal text or whole-number division, so that a value is rounded once and not at each step.
 */
#include "platform/com/number.h"

#include <charconv>
#include <cmath>

#include "platform/text/compare.h"

namespace com {
namespace {

constexpr int kMaxDigits = 37;  // a Wide holds any number of so many digits, and ten times as much
constexpr int kMaxPlaces = 28;  // of a DECIMAL

Wide PowerOfTen(int exponent) {
  Wide power = 1;
  while (exponent-- > 0) power *= 10;
  return power;
}

// Needs a positive divisor. By 10, 25 gives 2 and 35 gives 4, for a tie goes to the even
// neighbour; -35 has quotient -3 and rest -5 and moves away from zero to -4.
Wide DivideHalfToEven(Wide number, Wide divisor) {
  Wide quotient = number / divisor;
  const Wide rest = number % divisor;
  const Wide twice = (rest < 0 ? -rest : rest) * 2;
  if (twice > divisor || (twice == divisor && quotient % 2 != 0)) quotient += number < 0 ? -1 : 1;
  return quotient;
}

std::string DigitsOf(Wide number) {
  std::string digits;
  do {
    const int digit = int(number % 10);
    // The sign is taken off each digit and not off the number, because the lowest Wide has no
    // positive counterpart.
    digits.insert(digits.begin(), char('0' + (digit < 0 ? -digit : digit)));
    number /= 10;
  } while (number != 0);
  return digits;
}

std::string ExactText(Wide number, int scale) {
  std::string text = DigitsOf(number);
  if (scale > 0) {
    // Pads so that a digit stands before the point: 5 with scale 3 becomes "0005" and then
    // "0.005".
    if (text.size() <= size_t(scale)) text.insert(0, scale + 1 - text.size(), '0');
    text.insert(text.size() - scale, 1, '.');
    // The point stops the search, so zeros of the whole part stay: 1500 with scale 2 goes from
    // "15.00" to "15".
    text.erase(text.find_last_not_of('0') + 1);
    if (text.back() == '.') text.pop_back();
  }
  if (number < 0) text.insert(0, 1, '-');
  return text;
}

std::string RealText(double real, std::chars_format format, int precision) {
  char buffer[64];
  const auto end = std::to_chars(buffer, buffer + sizeof buffer, real, format, precision).ptr;
  return std::string(buffer, end);
}

// What stands around the digits of a number: blanks, one sign, one currency sign, one pair of parentheses.
class Frame {
 public:
  // Takes a character in front of the digits or after them; false when it has no place there.
  bool Take(char16_t c, bool in_front) {
    if (text::IsSpace(c)) return true;
    if (c == u'$') return !std::exchange(currency_, true);
    if (c == u'+' || c == u'-') {
      negative_ = negative_ || c == u'-';
      // The exchange returns the old value, so the first sign is taken and a second one refused.
      return !std::exchange(sign_, true);
    }
    if (c == u'(' && in_front) {
      negative_ = true;
      open_ = true;
      // Parentheses count as the sign, so "(5)" is -5 while "-(5)" and "(5)-" are refused.
      return !std::exchange(sign_, true);
    }
    return c == u')' && !in_front && std::exchange(open_, false);
  }
  bool is_complete() const { return !open_; }
  bool is_negative() const { return negative_; }

 private:
  bool sign_ = false;
  bool negative_ = false;
  bool currency_ = false;
  bool open_ = false;
};

}  // namespace

double Number::ToReal() const {
  if (!is_exact) return real;
  if (scale == 0) return double(digits);
  // The text's way is the one that rounds only once.
  const std::string text = ExactText(digits, scale);
  double value = 0;
  std::from_chars(text.data(), text.data() + text.size(), value);
  return value;
}

std::optional<Wide> Number::ToWhole(int places) const {
  if (!is_exact) {
    const double rounded = std::nearbyint(real * double(PowerOfTen(places)));
    // Written as a negation so that NaN fails too; the bound keeps the cast within a Wide.
    if (!(std::fabs(rounded) < 1e37)) return std::nullopt;
    return Wide(rounded);
  }
  // 12.345 is 12345 with scale 3. For two places it is divided by 10, a tie, and gives the even
  // 1234.
  if (places < scale) return DivideHalfToEven(digits, PowerOfTen(scale - places));
  const Wide power = PowerOfTen(places - scale);
  Wide whole;
  if (__builtin_mul_overflow(digits, power, &whole)) return std::nullopt;
  return whole;
}

std::optional<Number> Number::ToDecimal() const {
  constexpr Wide kLimit = Wide(1) << 96;
  Number number = *this;
  if (!is_exact) {
    if (real == 0) return Number();
    // 2^96 is about 7.9e28, so nothing from 1e29 on can fit, and the multiplication below stays
    // within a Wide.
    if (!std::isfinite(real) || std::fabs(real) >= 1e29) return std::nullopt;
    // Less than half of the last place that a DECIMAL has, so it rounds to zero.
    if (std::fabs(real) < 1e-29) return Number();
    // "-d.ddddE-xx"
    std::string text = RealText(real, std::chars_format::scientific, precision - 1);
    const size_t e = text.find('e');
    const int exponent = std::atoi(text.c_str() + e + 1);
    text.erase(e);
    std::erase(text, '.');
    // With a precision of 5, 1234.5 is written "1.2345e+03": digits 12345, scale 4 - 3 = 1.
    number = Exact(std::atoll(text.c_str()), precision - 1 - exponent);
    // A large number has a negative scale; its zeros are written out, as 10000 with scale -16
    // becomes 1e20 with scale 0.
    if (number.scale < 0) number = Exact(number.digits * PowerOfTen(-number.scale));
  }
  while (number.scale > 0 && number.digits % 10 == 0) number = Exact(number.digits / 10, number.scale - 1);
  const auto fits = [&](Wide digits) { return digits < kLimit && digits > -kLimit; };
  // Gives up one place at a time until the digits fit 96 bits. Each try rounds the full number
  // anew, not the last result, and as `places` never exceeds the scale, ToWhole has a value here.
  for (int places = std::min(number.scale, kMaxPlaces); places >= 0; --places) {
    const Wide digits = *number.ToWhole(places);
    if (fits(digits)) return Exact(digits, places);
  }
  return std::nullopt;
}

std::string Number::ToText() const {
  if (is_exact) return ExactText(digits, scale);
  // Also catches negative zero, which would come out as "-0".
  if (real == 0) return "0";
  std::string text = RealText(real, std::chars_format::general, precision);
  std::replace(text.begin(), text.end(), 'e', 'E');
  return text;
}

// Takes the frame in front, the digits, an exponent and the frame behind, in this order, and all
// of the text must be used up. `too_large` is set only when the conversion to a double fails;
// malformed text returns nothing and leaves it false.
std::optional<Number> ParseNumber(std::u16string_view text, bool* too_large) {
  *too_large = false;
  Frame frame;
  size_t at = 0;
  while (at < text.size() && !text::IsDigit(text[at]) && text[at] != u'.')
    if (!frame.Take(text[at++], true)) return std::nullopt;

  // The digits in plain form, without separators.
  std::string plain;
  size_t digits = 0;
  size_t point = std::string::npos;
  for (; at < text.size(); ++at) {
    const char16_t c = text[at];
    if (text::IsDigit(c)) {
      ++digits;
      plain += char(c);
    } else if (c == u'.' && point == std::string::npos) {
      point = plain.size();
      plain += '.';
    } else if (c != u',' || !digits || point != std::string::npos) {
      break;
    }
  }
  // Refuses empty text, a lone "." and a frame around nothing.
  if (!digits) return std::nullopt;

  bool has_exponent = false;
  if (at < text.size() && (text[at] == u'e' || text[at] == u'E')) {
    size_t end = at + 1;
    std::string exponent = "e";
    if (end < text.size() && (text[end] == u'+' || text[end] == u'-')) exponent += char(text[end++]);
    if (end == text.size() || !text::IsDigit(text[end])) return std::nullopt;
    while (end < text.size() && text::IsDigit(text[end])) exponent += char(text[end++]);
    if (exponent[1] == '+') exponent.erase(1, 1);
    plain += exponent;
    at = end;
    has_exponent = true;
  }
  for (; at < text.size(); ++at)
    if (!frame.Take(text[at], false)) return std::nullopt;
  if (!frame.is_complete()) return std::nullopt;

  if (!has_exponent && digits <= size_t(kMaxDigits)) {
    Wide value = 0;
    for (const char c : plain)
      if (c != '.') value = value * 10 + (c - '0');
    // "1,234.50" has the plain form "1234.50" with the point at 4, so the scale is 7 - 4 - 1 = 2
    // and the value 123450. Where the commas stand before the point isn't checked.
    const int scale = point == std::string::npos ? 0 : int(plain.size() - point - 1);
    return Number::Exact(frame.is_negative() ? -value : value, scale);
  }
  double value = 0;
  if (std::from_chars(plain.data(), plain.data() + plain.size(), value).ec != std::errc()) {
    *too_large = true;
    return std::nullopt;
  }
  // `plain` never holds the sign, since Frame has taken it, so it is applied here.
  return Number::Real(frame.is_negative() ? -value : value);
}

}  // namespace com
