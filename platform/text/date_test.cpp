// Tests of dates as fields, as numbers and as text.
#include "platform/text/date.h"

#include <gtest/gtest.h>
#include <time.h>

#include <cmath>
#include <cstdlib>

#include "platform/system/registry.h"
#include "platform/testing/installation.h"
#include "platform/text/convert.h"

namespace text {
namespace {

// The weekday stays 0, since the conversions work it out themselves and don't read it.
DateTime At(int year, int month, int day, int hour = 0, int minute = 0, int second = 0, int millisecond = 0) {
  return {year, month, day, hour, minute, second, millisecond, 0};
}

// Puts all fields into one text, with the weekday last, so that a single comparison covers them
// and a failure shows them all.
std::string Show(const DateTime& d) {
  char text[80];
  snprintf(text, sizeof text, "%d-%d-%d %d:%d:%d.%d %d", d.year, d.month, d.day, d.hour, d.minute, d.second,
           d.millisecond, d.weekday);
  return text;
}

TEST(Date, BetweenFieldsAndNumbers) {
  const struct {
    DateTime fields;
    OleDate ole;
    const char* shown;
  } cases[] = {
      {At(1899, 12, 30), 0, "1899-12-30 0:0:0.0 6"},
      {At(1900, 1, 1, 6), 2.25, "1900-1-1 6:0:0.0 1"},
      {At(1899, 12, 29, 6), -1.25, "1899-12-29 6:0:0.0 5"},  // time counts forward before day 0 too
      {At(2024, 2, 29, 23, 59, 59, 999), 45351.99999998843, "2024-2-29 23:59:59.999 4"},
      {At(100, 1, 1), -657434, "100-1-1 0:0:0.0 5"},
      {At(9999, 12, 31), 2958465, "9999-12-31 0:0:0.0 5"},
  };
  for (const auto& c : cases) {
    // Asserted, because the next line reads the value and must not do so when there is none.
    ASSERT_TRUE(ToOleDate(c.fields)) << c.shown;
    // The tolerance of 1e-9 days is about 0.09 ms, less than the smallest step the fields can
    // express.
    EXPECT_NEAR(*ToOleDate(c.fields), c.ole, 1e-9) << c.shown;
    EXPECT_EQ(Show(FromOleDate(c.ole)), c.shown);
  }
  // 1970 begins 11,644,473,600 seconds after 1601. Times 10,000,000 units, plus 10,000 for the one
  // millisecond, that is the number expected.
  EXPECT_EQ(ToFileTime(At(1970, 1, 1, 0, 0, 0, 1)), 116444736000010000u);
  // The 9,999 units beyond the first millisecond are dropped, not rounded up.
  EXPECT_EQ(Show(FromFileTime(116444736000019999)), "1970-1-1 0:0:0.1 4");
}

TEST(Date, WhatIsNoDateIsRefused) {
  // Month 257, day 257 and year 70000 are here because they could turn into valid values in the
  // small integers of the chrono types. February 29 passes each plain range and fails only because
  // 2026 is no leap year.
  const DateTime cases[] = {
      At(2026, 0, 1),
      At(2026, 13, 1),
      At(2026, 1, 0),
      At(2026, 2, 29),
      At(2026, 1, 1, 24),
      At(0, 1, 1),
      At(2026, 1, 1, -1),
      At(2026, 1, 1, 0, 60),
      At(2026, 1, 1, 0, 0, 60),
      At(2026, 257, 1),
      At(70000, 1, 1),
      At(2026, 1, 257),
      At(2026, 1, 1, 0, 0, 0, 1000),
  };
  for (const DateTime& fields : cases) {
    EXPECT_EQ(ToOleDate(fields), std::nullopt) << Show(fields);
    EXPECT_EQ(ToFileTime(fields), std::nullopt) << Show(fields);
    EXPECT_EQ(FromLocal(fields), std::nullopt) << Show(fields);
  }
  // The first two numbers lie just outside the calendar: -657434 is the first day of year 100 and
  // 2958465 the last day of 9999. The other two could not be cast to int.
  for (const double number : {-657435.0, 2958466.0, 1e300, std::nan("")}) EXPECT_EQ(FromOleDate(number).month, 0);
  EXPECT_EQ(FromFileTime(~0ULL).month, 0);
}

TEST(Date, LocalTime) {
  // The rule is spelled out, so the test does not depend on the zone of the machine. In this
  // notation the sign is reversed: CET-1 is one hour ahead of UTC. Summer time runs from the last
  // Sunday of March to the last Sunday of October.
  setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);
  // localtime_r need not look at TZ by itself, so the new zone has to be loaded first.
  tzset();
  // An hour before midnight UTC or less is already the next day in this zone, so the date and the
  // weekday have to move along with the hour.
  const FileTime winter = *ToFileTime(At(2026, 1, 15, 23, 30, 0, 250));
  const FileTime summer = *ToFileTime(At(2026, 7, 15, 12));
  EXPECT_EQ(Show(ToLocal(winter)), "2026-1-16 0:30:0.250 5");
  EXPECT_EQ(Show(ToLocal(summer)), "2026-7-15 14:0:0.0 3");
  EXPECT_EQ(FromLocal(ToLocal(winter)), winter);
  EXPECT_EQ(FromLocal(ToLocal(summer)), summer);
  // This moment is one second before 1970 in UTC, for which mktime returns -1, the same number as
  // for an error. It must still count as a valid time.
  EXPECT_EQ(FromLocal(At(1970, 1, 1, 0, 59, 59)), ToFileTime(At(1969, 12, 31, 23, 59, 59)));
  EXPECT_EQ(ZoneOffsetMinutes(winter), 60);
  EXPECT_EQ(ZoneOffsetMinutes(summer), 120);
}

TEST(Date, UsEnglishText) {
  EXPECT_EQ(FormatDate(At(2026, 12, 26)), u"12/26/2026");
  EXPECT_EQ(FormatDate(At(2026, 12, 26), true), u"Saturday, December 26, 2026");
  EXPECT_EQ(FormatTime(At(2026, 1, 1, 9, 5)), u"9:05:00 AM");
  EXPECT_EQ(FormatTime(At(2026, 1, 1, 0, 5)), u"12:05:00 AM");
  EXPECT_EQ(FormatTime(At(2026, 1, 1, 12, 5, 7)), u"12:05:07 PM");
}

TEST(Date, TextForTheUser) {
  {
    // The block ends the installation, and its locale with it, before the last two expectations
    // ask for the text without such a setting.
    const testing_support::TestInstallation installation;
    sys::RegKey key;
    EXPECT_EQ(key.Create(sys::RegRoot::kLocalMachine, u"SYSTEM\\Platform"), 0u);
    EXPECT_EQ(key.SetText(u"locale", u"de-DE"), 0u);
    EXPECT_EQ(FormatDateForUser(At(2026, 12, 26)), u"26.12.2026");
    EXPECT_EQ(FormatDateForUser(At(2026, 12, 26), true), u"Samstag, 26. Dezember 2026");
    // Only the time is read here, so a date of zeros does no harm.
    EXPECT_EQ(FormatTimeForUser(At(0, 0, 0, 19, 5)), u"19:05:00");
    // FormatDate keeps to US English whatever the locale says.
    EXPECT_EQ(FormatDate(At(2026, 12, 26)), u"12/26/2026");
  }
  EXPECT_EQ(FormatDateForUser(At(2026, 12, 26)), u"12/26/2026");
  EXPECT_EQ(FormatTimeForUser(At(0, 0, 0, 19, 5)), u"7:05:00 PM");
}

TEST(Date, ReadFromText) {
  // A year of two digits is placed in a century: 26 means 2026, but 30 means 1930. A time alone
  // falls on 1899-12-30, day 0 of the OLE date. "Mayor" shows that a month's name must not merely
  // begin a word, and "26/12/2026" that the month comes first.
  const struct {
    const char16_t* text;
    std::optional<DateTime> fields;
  } cases[] = {
      {u"12/26/2026", At(2026, 12, 26)},
      {u" 1/2/2026 9:05:00 AM ", At(2026, 1, 2, 9, 5)},
      {u"1/2/26 12:05 am", At(2026, 1, 2, 0, 5)},
      {u"1/2/30", At(1930, 1, 2)},
      {u"2026-12-26", At(2026, 12, 26)},
      {u"2026-12-26 19:05:09", At(2026, 12, 26, 19, 5, 9)},
      {u"Saturday, December 26, 2026 1:00:00 PM", At(2026, 12, 26, 13)},
      {u"May 1, 2026", At(2026, 5, 1)},
      {u"9:05", At(1899, 12, 30, 9, 5)},
      {u"11:59:59 PM", At(1899, 12, 30, 23, 59, 59)},
      {u"", std::nullopt},
      {u"12", std::nullopt},
      {u"26/12/2026", std::nullopt},
      {u"0/1/2026", std::nullopt},
      {u"2/29/2026", std::nullopt},
      {u"1/2/2026x", std::nullopt},
      {u"1/2/2026 13:00 PM", std::nullopt},
      {u"1/2/20266", std::nullopt},
      {u"2026-12-26 25:00", std::nullopt},
      {u"Mayor", std::nullopt},
      {u"9:", std::nullopt},
  };
  for (const auto& c : cases) {
    const std::optional<OleDate> date = ParseDate(c.text);
    // Asserted before the fields are read, as a refused text has none.
    ASSERT_EQ(date.has_value(), c.fields.has_value()) << ToUtf8(c.text);
    if (date) {
      // Both sides come from the same kind of calculation, so they are compared exactly, without a
      // tolerance.
      EXPECT_EQ(date, ToOleDate(*c.fields)) << ToUtf8(c.text);
    }
  }
}

}  // namespace
}  // namespace text
