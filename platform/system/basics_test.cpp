// The small things that every component takes from the system: errors, identifiers, time, names, trace.
#include <gmock/gmock.h>

#include "platform/system/clock.h"
#include "platform/system/error.h"
#include "platform/system/guid.h"
#include "platform/system/machine.h"
#include "platform/system/trace.h"
#include "platform/text/convert.h"

namespace {

TEST(ErrorTest, ResultCodesShareTheTextOfTheirNumber) {
  EXPECT_EQ(HRESULT_FROM_WIN32(ERROR_DISK_FULL), HRESULT(0x80070070));
  EXPECT_EQ(sys::ErrorText(0x80070070), sys::ErrorText(ERROR_DISK_FULL));
  EXPECT_TRUE(sys::HasErrorText(DWORD(E_INVALIDARG)));
  EXPECT_FALSE(sys::HasErrorText(0x80040205));
  EXPECT_EQ(sys::ErrorText(0x80040205), u"Unknown error 0x80040205");
  EXPECT_EQ(sys::ErrorText(9999), u"Unknown error 0x0000270F");
}

TEST(GuidTest, TextAndBack) {
  constexpr GUID kGuid = sys::Guid("{0a0B000C-1234-00fe-C000-000000000046}");
  EXPECT_EQ(sys::GuidText(kGuid), u"{0A0B000C-1234-00FE-C000-000000000046}");
  const GUID guid = sys::NewGuid();
  const std::u16string text = sys::GuidText(guid);
  EXPECT_EQ(sys::ParseGuid<char16_t>(text), guid);
  EXPECT_THAT(text::ToUtf8(text), testing::MatchesRegex(R"(\{[0-9A-F]{8}(-[0-9A-F]{4}){3}-[0-9A-F]{12}\})"));
  EXPECT_NE(sys::NewGuid(), guid);
}

TEST(MachineTest, ComputerNameComesFromTheHostName) {
  const std::u16string name = sys::ComputerName();
  EXPECT_GE(name.size(), 1u);
  EXPECT_LE(name.size(), 15u);
  EXPECT_EQ(name.find_first_of(u".abcdefghijklmnopqrstuvwxyz"), name.npos);
}

TEST(ClockTest, CanBeReplaced) {
  struct : sys::Clock {
    ULONGLONG milliseconds = 0xFFFFFFFF;
    text::FileTime Now() override { return milliseconds; }
    ULONGLONG Milliseconds() override { return milliseconds; }
    void Sleep(DWORD time) override { milliseconds += time; }
  } clock;
  sys::SetClock(&clock);
  EXPECT_EQ(sys::TickCount(), 0xFFFFFFFF);
  sys::Sleep(3'600'000);
  EXPECT_EQ(sys::TickCount(), 3'599'999u);
  EXPECT_EQ(sys::Now(), 0xFFFFFFFFull + 3'600'000);
  sys::SetClock(nullptr);
  const time_t before = time(nullptr);
  const text::FileTime now = sys::Now();
  EXPECT_GE(now, sys::FileTimeOf(before, 0));
  EXPECT_LE(now, sys::FileTimeOf(time(nullptr) + 2, 0));
}

TEST(TraceTest, ReachesTheTestOnlyWhileItListens) {
  std::vector<std::string> texts;
  sys::Trace("before");
  sys::SetTraceSink([&](std::string_view text) { texts.emplace_back(text); });
  sys::Trace("100%s");
  sys::Trace(u"größer");
  sys::SetTraceSink(nullptr);
  sys::Trace("after");
  EXPECT_THAT(texts, testing::ElementsAre("100%s", "größer"));
}

}  // namespace
