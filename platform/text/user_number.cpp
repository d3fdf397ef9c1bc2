/*
 * Writes a number with two decimals by the rules of the user's locale. The number is first printed
 * with three decimals, and ICU then rounds and groups that decimal text. If ICU fails, a plain
 * "%.2f" takes its place.
 */
#include "platform/text/user_number.h"

#include <unicode/unum.h>

#include "platform/system/per_installation.h"
#include "platform/text/format.h"
#include "platform/text/user_locale.h"

namespace text {
namespace {

icu::LocalUNumberFormatPointer NewFormat() {
  UErrorCode error = U_ZERO_ERROR;
  icu::LocalUNumberFormatPointer format(unum_open(UNUM_DECIMAL, nullptr, 0, UserLocale().c_str(), nullptr, &error));
  if (U_FAILURE(error)) return icu::LocalUNumberFormatPointer();
  unum_setAttribute(format.getAlias(), UNUM_FRACTION_DIGITS, 2);
  unum_setAttribute(format.getAlias(), UNUM_ROUNDING_MODE, UNUM_ROUND_HALFUP);
  return format;
}

struct NumberFormat {
  const icu::LocalUNumberFormatPointer format = NewFormat();
};

}  // namespace

std::u16string FormatNumberForUser(double number) {
  static sys::PerInstallation<NumberFormat> own;
  const icu::LocalUNumberFormatPointer& format = own->format;
  // Rounding twice is what makes 1.005, stored slightly below that, come out as 1.01: "%.3f" gives
  // "1.005", and the half goes up.
  const std::string digits = Format("%.3f", number);
  // With no format the error is set beforehand, so that ICU returns at once and does not use the
  // null pointer.
  UErrorCode error = format.isValid() ? U_ZERO_ERROR : U_MISSING_RESOURCE_ERROR;
  char16_t result[100];
  const int32_t size = unum_formatDecimal(format.getAlias(), digits.data(), static_cast<int32_t>(digits.size()), result,
                                          std::size(result), nullptr, &error);
  return U_SUCCESS(error) ? std::u16string(result, size) : Format(u"%.2f", number);
}

}  // namespace text
