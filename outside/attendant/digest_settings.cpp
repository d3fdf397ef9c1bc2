/*
 * Checks the numbers of a digest's schedule and finds its latest due moment by going back day by
 * day. IsValid must have returned true before LastMoment is called: for a day that never comes,
 * its loop would not end.
 */
#include "outside/attendant/digest_settings.h"

namespace attendant {

bool DigestSettings::IsValid() const {
  const auto within = [](auto value, auto first, auto last) { return value >= first && value <= last; };
  const LONG last_day = frequency == DigestFrequency::kWeekly ? std::size(kDigestWeekdays) : kLastDigestDayOfMonth;
  return within(frequency, DigestFrequency::kDaily, DigestFrequency::kMonthly) &&
         (frequency == DigestFrequency::kDaily || within(day, 1, last_day)) && within(hour, 0, kDigestHours - 1) &&
         within(format, DigestFormat::kHtml, DigestFormat::kPlainText) &&
         within(users, DigestUsers::kOnlyListed, DigestUsers::kAllButListed);
}

std::chrono::local_seconds DigestSettings::LastMoment(std::chrono::local_seconds now) const {
  using namespace std::chrono;
  const auto is_its_day = [&](local_days date) {
    if (frequency == DigestFrequency::kDaily) return true;
    if (frequency == DigestFrequency::kWeekly) return weekday(date).iso_encoding() == unsigned(day);
    return unsigned(year_month_day(date).day()) == unsigned(day);
  };
  // Taking the hour off first lets a day begin at the digest's hour: for hour 8, Tuesday 07:30
  // still counts as Monday and gives Monday 08:00.
  local_days date = floor<days>(now - hours(hour));
  while (!is_its_day(date)) date -= days(1);
  return date + hours(hour);
}

}  // namespace attendant
