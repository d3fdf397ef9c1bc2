// Dates between their three forms, UTC and local time.
#include "platform/text/date.h"

#include <time.h>

#include <cmath>

#include "platform/text/format.h"

namespace text {
namespace {

using std::chrono::milliseconds;
using std::chrono::sys_days;
using Moment = std::chrono::sys_time<milliseconds>;

constexpr sys_days kFileTimeStart = std::chrono::year(1601) / 1 / 1;
constexpr sys_days kOleStart = std::chrono::year(1899) / 12 / 30;
// From here on a file time no longer fits a signed 64-bit number. FromFileTime and ToLocal answer
// such a value with empty fields.
constexpr FileTime kFileTimeEnd = 1ULL << 63;
constexpr FileTime kSecond = 10'000'000;
constexpr LONGLONG kDay = 86'400'000;            // in milliseconds
constexpr LONGLONG kUnixStart = 11'644'473'600;  // in seconds after 1601

constexpr std::string_view kMonths[] = {"January", "February", "March",     "April",   "May",      "June",
                                        "July",    "August",   "September", "October", "November", "December"};
constexpr std::string_view kDays[] = {"Sunday", "Monday", "Tuesday", "Wednesday", "Thursday", "Friday", "Saturday"};

// The fields must be in range already. The chrono types store a month or a day in a small integer,
// where 257 can turn into 1 and look valid.
std::chrono::year_month_day DayOf(const DateTime& fields) {
  return std::chrono::year(fields.year) / std::chrono::month(fields.month) / fields.day;
}

// Nothing for fields that name no moment or one outside the years.
std::optional<Moment> ToMoment(const DateTime& fields, int first_year, int last_year) {
  const auto within = [](int value, int first, int last) { return value >= first && value <= last; };
  // The plain ranges are tested first, so that DayOf only gets numbers its types can hold. Its
  // ok() then refuses days that a month lacks, such as February 29, 2026.
  if (!within(fields.year, first_year, last_year) || !within(fields.month, 1, 12) || !within(fields.day, 1, 31) ||
      !within(fields.hour, 0, 23) || !within(fields.minute, 0, 59) || !within(fields.second, 0, 59) ||
      !within(fields.millisecond, 0, 999) || !DayOf(fields).ok()) {
    return std::nullopt;
  }
  const int seconds = (fields.hour * 60 + fields.minute) * 60 + fields.second;
  return sys_days(DayOf(fields)) + milliseconds(seconds * 1000LL + fields.millisecond);
}

DateTime ToFields(Moment moment) {
  // Rounding down matters before 1970, where the count is negative: -1 ms belongs to day -1 with a
  // rest of 86,399,999, which is 23:59:59.999. Truncation would give day 0 and a negative time.
  const sys_days day = std::chrono::floor<std::chrono::days>(moment);
  const std::chrono::year_month_day date = day;
  const int rest = static_cast<int>((moment - day).count());
  DateTime fields;
  fields.year = static_cast<int>(date.year());
  fields.month = static_cast<int>(static_cast<unsigned>(date.month()));
  fields.day = static_cast<int>(static_cast<unsigned>(date.day()));
  fields.hour = rest / 3'600'000;
  fields.minute = rest / 60'000 % 60;
  fields.second = rest / 1000 % 60;
  fields.millisecond = rest % 1000;
  fields.weekday = static_cast<int>(std::chrono::weekday(day).c_encoding());
  return fields;
}

tm LocalFields(FileTime utc) {
  // The result counts from 1970 and is negative for earlier moments. The cast comes before the
  // subtraction because file times are unsigned.
  const time_t seconds = static_cast<time_t>(utc / kSecond) - kUnixStart;
  tm local = {};
  localtime_r(&seconds, &local);
  return local;
}

}  // namespace

std::optional<OleDate> ToOleDate(const DateTime& fields) {
  const std::optional<Moment> moment = ToMoment(fields, 100, 9999);
  if (!moment) return std::nullopt;
  // The day is rounded down, so the time is never negative. For 1899-12-29 6:00 the day is -1 and
  // the time 0.25, which gives -1 - 0.25 = -1.25.
  const LONGLONG day = (std::chrono::floor<std::chrono::days>(*moment) - kOleStart).count();
  const double time = static_cast<double>((*moment - kOleStart).count() - day * kDay) / kDay;
  return day < 0 ? day - time : day + time;  // the fraction counts forward on every day
}

DateTime FromOleDate(OleDate date) {
  // Written as a negation so that NaN, for which both comparisons are false, is refused too. It
  // also keeps the cast to int below in range.
  if (!(date > -657435 && date < 2958466)) return {};
  const double day = std::trunc(date);
  // Truncation and the absolute fraction undo the form that ToOleDate writes: -1.25 is day -1 plus
  // 0.25 of a day, 6:00. Rounding to the nearest millisecond makes up for what a double cannot
  // hold exactly.
  return ToFields(kOleStart + std::chrono::days(static_cast<int>(day)) +
                  milliseconds(std::llround(std::fabs(date - day) * kDay)));
}

std::optional<FileTime> ToFileTime(const DateTime& utc) {
  // The whole year 30827 still lies below kFileTimeEnd, so FromFileTime accepts every result.
  const std::optional<Moment> moment = ToMoment(utc, 1601, 30827);
  if (!moment) return std::nullopt;
  return static_cast<FileTime>((*moment - kFileTimeStart).count()) * (kSecond / 1000);
}

DateTime FromFileTime(FileTime utc) {
  if (utc >= kFileTimeEnd) return {};
  // The division drops what is less than a millisecond.
  return ToFields(kFileTimeStart + milliseconds(utc / (kSecond / 1000)));
}

DateTime ToLocal(FileTime utc) {
  if (utc >= kFileTimeEnd) return {};
  // West of UTC the offset is negative. The unsigned arithmetic wraps around, so adding it still
  // subtracts. A local time before 1601 wraps to a huge number, which FromFileTime refuses.
  return FromFileTime(utc + static_cast<FileTime>(LocalFields(utc).tm_gmtoff) * kSecond);
}

std::optional<FileTime> FromLocal(const DateTime& local) {
  // Called only for its check of the fields: mktime would accept month 13 and turn it into January
  // of the next year.
  if (!ToFileTime(local)) return std::nullopt;
  tm fields = {};
  fields.tm_year = local.year - 1900;
  fields.tm_mon = local.month - 1;
  fields.tm_mday = local.day;
  fields.tm_hour = local.hour;
  fields.tm_min = local.minute;
  fields.tm_sec = local.second;
  // A negative value leaves it to mktime to find out whether daylight saving applies at that time.
  fields.tm_isdst = -1;
  // A successful mktime writes a weekday from 0 to 6, so a -1 that is still there afterwards means
  // failure.
  fields.tm_wday = -1;
  const time_t seconds = mktime(&fields);
  if (fields.tm_wday < 0 || seconds < -kUnixStart) return std::nullopt;  // -1 is also a moment of 1969
  // mktime knows only whole seconds, so the milliseconds are added here, at 10,000 units each.
  return static_cast<FileTime>(seconds + kUnixStart) * kSecond + static_cast<FileTime>(local.millisecond) * 10'000;
}

int ZoneOffsetMinutes(FileTime utc) {
  return static_cast<int>(LocalFields(utc).tm_gmtoff / 60);
}

std::u16string FormatDate(const DateTime& date, bool long_form) {
  if (!long_form) return Format(u"%d/%d/%04d", date.month, date.day, date.year);
  const bool valid = ToMoment(date, 0, 30827).has_value();
  // The weekday comes from the date and not from the field, which callers may leave at 0. For an
  // invalid date, -1 makes DayName return an empty text.
  const int weekday = valid ? static_cast<int>(std::chrono::weekday(sys_days(DayOf(date))).c_encoding()) : -1;
  return Format(u"%S, %S %d, %04d", DayName(weekday), MonthName(date.month), date.day, date.year);
}

std::u16string FormatTime(const DateTime& time) {
  // Hours 0 and 12 both leave 0 here and are shown as 12; hour 13 is shown as 1.
  const int hour = time.hour % 12;
  return Format(u"%d:%02d:%02d %S", hour == 0 ? 12 : hour, time.minute, time.second, time.hour < 12 ? "AM" : "PM");
}

std::string_view MonthName(int month) {
  return month >= 1 && month <= 12 ? kMonths[month - 1] : std::string_view();
}

std::string_view DayName(int weekday) {
  return weekday >= 0 && weekday <= 6 ? kDays[weekday] : std::string_view();
}

}  // namespace text
