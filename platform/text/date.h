// Dates in their three forms: fields, file time (100 ns since 1601, UTC) and OLE date (days since 1899-12-30, local).
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "platform/text/types.h"

namespace text {

using FileTime = ULONGLONG;
using OleDate = double;

struct DateTime {
  int year = 0;
  int month = 0;  // 1 to 12
  int day = 0;
  int hour = 0;
  int minute = 0;
  int second = 0;
  int millisecond = 0;
  int weekday = 0;  // 0 is Sunday; worked out, never read
};

// An invalid field, such as month 0, is refused and never normalised.
PLATFORM_API std::optional<OleDate> ToOleDate(const DateTime& fields);
PLATFORM_API std::optional<FileTime> ToFileTime(const DateTime& utc);
// A number outside the calendar (an OLE date's years are 100 to 9999) gives month 0.
PLATFORM_API DateTime FromOleDate(OleDate date);
PLATFORM_API DateTime FromFileTime(FileTime utc);

// Between UTC and local time of the system's zone, daylight saving included.
PLATFORM_API DateTime ToLocal(FileTime utc);
PLATFORM_API std::optional<FileTime> FromLocal(const DateTime& local);
PLATFORM_API int ZoneOffsetMinutes(FileTime utc);  // what local time is ahead of UTC at that moment

// US English: "12/26/2026", "Saturday, December 26, 2026", "9:05:00 AM".
PLATFORM_API std::u16string FormatDate(const DateTime& date, bool long_form = false);
PLATFORM_API std::u16string FormatTime(const DateTime& time);
// The same as people of the installation's locale write them: US English unless its settings name another.
PLATFORM_API std::u16string FormatDateForUser(const DateTime& date, bool long_form = false);
PLATFORM_API std::u16string FormatTimeForUser(const DateTime& time);
// A date, a time or both, in the US English forms or as 2026-12-26 09:05:00.
PLATFORM_API std::optional<OleDate> ParseDate(std::u16string_view text);

PLATFORM_API std::string_view MonthName(int month);  // "January"
PLATFORM_API std::string_view DayName(int weekday);  // "Sunday"

}  // namespace text
