// Dates in the form of the installation's locale.
#include <unicode/udat.h>
#include <unicode/udatpg.h>

#include "platform/system/per_installation.h"
#include "platform/system/registry.h"
#include "platform/text/convert.h"
#include "platform/text/date.h"
#include "platform/text/user_locale.h"

namespace text {
namespace {

constexpr std::string_view kDefaultLocale = "en-US";

// For the parts of a date that a skeleton such as "yMd" names, in the locale's order. Making one takes a millisecond.
icu::LocalUDateFormatPointer NewFormat(std::u16string_view skeleton) {
  // ICU calls do nothing once the error holds a failure, so one check at the end is enough: if any
  // step fails, the format comes back null and FormatParts returns nothing.
  UErrorCode error = U_ZERO_ERROR;
  const icu::LocalUDateTimePatternGeneratorPointer generator(udatpg_open(UserLocale().c_str(), &error));
  char16_t pattern[100];
  const int32_t pattern_size =
      udatpg_getBestPattern(generator.getAlias(), skeleton.data(), static_cast<int32_t>(skeleton.size()), pattern,
                            std::size(pattern), &error);
  // The zone is fixed to UTC so that ICU does not shift the moment by the machine's own offset.
  return icu::LocalUDateFormatPointer(
      udat_open(UDAT_PATTERN, UDAT_PATTERN, UserLocale().c_str(), u"UTC", 3, pattern, pattern_size, &error));
}

// Nothing for an invalid date.
std::optional<std::u16string> FormatParts(const icu::LocalUDateFormatPointer& format, const DateTime& date) {
  const std::optional<FileTime> moment = ToFileTime(date);
  if (!moment || format.isNull()) return std::nullopt;
  // From steps of 100 ns since 1601 to the milliseconds since 1970 that ICU takes:
  // 116,444,736,000,000,000 becomes 0.
  const double milliseconds = static_cast<double>(*moment / 10'000) - 11'644'473'600'000.0;

  UErrorCode error = U_ZERO_ERROR;
  char16_t result[200];
  const int32_t size = udat_format(format.getAlias(), milliseconds, result, std::size(result), nullptr, &error);
  // A result too long for the buffer is a failure as well, so a cut text is never returned.
  if (U_FAILURE(error)) return std::nullopt;
  return std::u16string(result, size);
}

// A key that can't be opened, a missing value and an empty one all lead to the default.
std::string ReadLocale() {
  sys::RegKey key;
  std::optional<std::u16string> name;
  if (key.Open(sys::RegRoot::kLocalMachine, u"SYSTEM\\Platform") == 0) name = key.Text(u"locale");
  return name && !name->empty() ? ToUtf8(*name) : std::string(kDefaultLocale);
}

struct Locale {
  const std::string name = ReadLocale();
};

// In the time's skeleton "j" stands for the hour as the locale prefers it, with 12 or 24 hours.
struct Formats {
  const icu::LocalUDateFormatPointer date = NewFormat(u"yMd"), long_date = NewFormat(u"yMMMMEEEEd"),
                                     time = NewFormat(u"jmmss");
};

// Reached only for locales other than the default, so an en-US installation never spends the time
// to make these.
const Formats& UserFormats() {
  static sys::PerInstallation<Formats> formats;
  return *formats;
}

}  // namespace

const std::string& UserLocale() {
  static sys::PerInstallation<Locale> locale;
  return locale->name;
}

// The default locale goes straight to FormatDate, which is also the fallback when ICU has no
// format or the date is invalid.
std::u16string FormatDateForUser(const DateTime& date, bool long_form) {
  if (UserLocale() == kDefaultLocale) return FormatDate(date, long_form);
  const Formats& formats = UserFormats();
  return FormatParts(long_form ? formats.long_date : formats.date, date).value_or(FormatDate(date, long_form));
}

std::u16string FormatTimeForUser(const DateTime& time) {
  if (UserLocale() == kDefaultLocale) return FormatTime(time);
  // A whole valid date is needed to get a moment, but only its time is shown, so any day will do.
  const DateTime any_day = {2000, 1, 1, time.hour, time.minute, time.second, 0, 0};
  return FormatParts(UserFormats().time, any_day).value_or(FormatTime(time));
}

}  // namespace text
