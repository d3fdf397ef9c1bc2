// The times in the greylisting database, and the age of a row.
#include "modules/greylisting/log_time.h"

#include <gtest/gtest.h>

#include "platform/testing/clock.h"
#include "platform/text/convert.h"

namespace {

using namespace greylisting;

TEST(LogTime, IsReadInItsOwnFormOnly) {
  const std::u16string written = u"07 03 2011 14:05:09 007";
  const auto time = ParseLogTime(written);
  ASSERT_TRUE(time);
  EXPECT_EQ(*time, text::ToFileTime({2011, 3, 7, 14, 5, 9, 7}));
  EXPECT_EQ(FormatLogTime(*time), written);
  // The first two and the last have the wrong length. The month 00, 31 February, the hour 24 and
  // the minute 60 have the right form and fail as dates. The leading space and the dash fail by
  // the form.
  for (const char16_t* text : {u"", u"07 03 2011 14:05:09", u"07 00 2011 14:05:09 007", u"31 02 2011 14:05:09 007",
                               u"07 03 2011 24:05:09 007", u"07 03 2011 14:60:09 007", u" 7 03 2011 14:05:09 007",
                               u"07-03 2011 14:05:09 007", u"07 03 2011 14:05:09 0077"}) {
    EXPECT_FALSE(ParseLogTime(text)) << text::ToUtf8(text);
  }
}

TEST(LogTime, AMomentToComeIsLongPast) {
  testing_support::TestClock clock(*text::ToFileTime({2011, 3, 7}));
  const text::FileTime now = clock.Now();
  // One millisecond short of ten minutes still counts as nine, since parts of a minute are
  // dropped.
  clock.Sleep(599'999);
  EXPECT_EQ(MinutesSince(now), 9u);
  clock.Sleep(1);
  EXPECT_EQ(MinutesSince(now), 10u);
  EXPECT_GT(MinutesSince(clock.Now() + 1), 1'000'000'000u);
}

}  // namespace
