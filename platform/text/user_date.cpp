// Dates in the form of the installation's locale.
#include <unicode/udat.h>
#include <unicode/udatpg.h>

#include "platform/system/registry.h"
#include "platform/text/convert.h"
#include "platform/text/date.h"

namespace text {
namespace {

constexpr std::string_view kDefaultLocale = "en-US";

const std::string& Locale() {
  static const std::string locale = [] {
    sys::RegKey key;
    std::optional<std::u16string> name;
    if (key.Open(sys::RegRoot::kLocalMachine, u"SYSTEM\\Platform") == 0) name = key.Text(u"locale");
    return name && !name->empty() ? ToUtf8(*name) : std::string(kDefaultLocale);
  }();
  return locale;
}

// The parts of a date that a skeleton such as "yMd" names, in the locale's order. Nothing for an invalid date.
std::optional<std::u16string> FormatParts(std::u16string_view skeleton, const DateTime& date) {
  const std::optional<FileTime> moment = ToFileTime(date);
  if (!moment) return std::nullopt;
  const double milliseconds = static_cast<double>(*moment / 10'000) - 11'644'473'600'000.0;

  UErrorCode error = U_ZERO_ERROR;
  const icu::LocalUDateTimePatternGeneratorPointer generator(udatpg_open(Locale().c_str(), &error));
  char16_t pattern[100];
  const int32_t pattern_size =
      udatpg_getBestPattern(generator.getAlias(), skeleton.data(), static_cast<int32_t>(skeleton.size()), pattern,
                            std::size(pattern), &error);
  const icu::LocalUDateFormatPointer format(
      udat_open(UDAT_PATTERN, UDAT_PATTERN, Locale().c_str(), u"UTC", 3, pattern, pattern_size, &error));
  char16_t result[200];
  const int32_t size = udat_format(format.getAlias(), milliseconds, result, std::size(result), nullptr, &error);
  if (U_FAILURE(error)) return std::nullopt;
  return std::u16string(result, size);
}

}  // namespace

std::u16string FormatDateForUser(const DateTime& date, bool long_form) {
  if (Locale() == kDefaultLocale) return FormatDate(date, long_form);
  return FormatParts(long_form ? u"yMMMMEEEEd" : u"yMd", date).value_or(FormatDate(date, long_form));
}

std::u16string FormatTimeForUser(const DateTime& time) {
  if (Locale() == kDefaultLocale) return FormatTime(time);
  const DateTime any_day = {2000, 1, 1, time.hour, time.minute, time.second, 0, 0};
  return FormatParts(u"jmmss", any_day).value_or(FormatTime(time));
}

}  // namespace text
