// Dates in the form of the installation's locale.
#include <unicode/udat.h>
#include <unicode/udatpg.h>

#include "platform/system/registry.h"
#include "platform/text/convert.h"
#include "platform/text/date.h"
#include "platform/text/user_locale.h"

namespace text {
namespace {

constexpr std::string_view kDefaultLocale = "en-US";

// For the parts of a date that a skeleton such as "yMd" names, in the locale's order. Making one takes a millisecond.
icu::LocalUDateFormatPointer NewFormat(std::u16string_view skeleton) {
  UErrorCode error = U_ZERO_ERROR;
  const icu::LocalUDateTimePatternGeneratorPointer generator(udatpg_open(UserLocale().c_str(), &error));
  char16_t pattern[100];
  const int32_t pattern_size =
      udatpg_getBestPattern(generator.getAlias(), skeleton.data(), static_cast<int32_t>(skeleton.size()), pattern,
                            std::size(pattern), &error);
  return icu::LocalUDateFormatPointer(
      udat_open(UDAT_PATTERN, UDAT_PATTERN, UserLocale().c_str(), u"UTC", 3, pattern, pattern_size, &error));
}

// Nothing for an invalid date.
std::optional<std::u16string> FormatParts(const icu::LocalUDateFormatPointer& format, const DateTime& date) {
  const std::optional<FileTime> moment = ToFileTime(date);
  if (!moment || format.isNull()) return std::nullopt;
  const double milliseconds = static_cast<double>(*moment / 10'000) - 11'644'473'600'000.0;

  UErrorCode error = U_ZERO_ERROR;
  char16_t result[200];
  const int32_t size = udat_format(format.getAlias(), milliseconds, result, std::size(result), nullptr, &error);
  if (U_FAILURE(error)) return std::nullopt;
  return std::u16string(result, size);
}

}  // namespace

const std::string& UserLocale() {
  static const std::string locale = [] {
    sys::RegKey key;
    std::optional<std::u16string> name;
    if (key.Open(sys::RegRoot::kLocalMachine, u"SYSTEM\\Platform") == 0) name = key.Text(u"locale");
    return name && !name->empty() ? ToUtf8(*name) : std::string(kDefaultLocale);
  }();
  return locale;
}

std::u16string FormatDateForUser(const DateTime& date, bool long_form) {
  if (UserLocale() == kDefaultLocale) return FormatDate(date, long_form);
  static const auto in_digits = NewFormat(u"yMd"), in_words = NewFormat(u"yMMMMEEEEd");
  return FormatParts(long_form ? in_words : in_digits, date).value_or(FormatDate(date, long_form));
}

std::u16string FormatTimeForUser(const DateTime& time) {
  if (UserLocale() == kDefaultLocale) return FormatTime(time);
  const DateTime any_day = {2000, 1, 1, time.hour, time.minute, time.second, 0, 0};
  static const auto format = NewFormat(u"jmmss");
  return FormatParts(format, any_day).value_or(FormatTime(time));
}

}  // namespace text
