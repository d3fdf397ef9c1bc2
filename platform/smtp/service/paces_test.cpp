#include "platform/smtp/service/paces.h"

#include <gtest/gtest.h>

#include <set>

#include "platform/system/uptime.h"
#include "platform/testing/clock.h"

namespace {

constexpr ULONGLONG kMinute = 60'000;

struct Limits {
  const char* name;
  size_t mails;  // in each period, from the first of them on
  ULONGLONG period;
  bool counts_refused;
  ULONGLONG outage;  // that begins after ten mails
  ULONGLONG best;    // for 300 mails
  size_t refusals;
};

const Limits kCases[] = {
    {"30 a minute", 30, kMinute, false, 0, 9 * kMinute, 120},
    {"10 a minute", 10, kMinute, false, 0, 29 * kMinute, 300},
    {"5 in 10 seconds", 5, kMinute / 6, false, 0, 59 * kMinute / 6, 250},
    {"60 tries a minute", 60, kMinute, true, 0, 5 * kMinute, 200},
    {"an outage", 1000, kMinute, false, 100'000, 105'000, 60},
    {"a short outage", 1000, kMinute, false, 5'000, 20'000, 60},
};

// A service that has 300 mails for such a server, of which 20 can be there at a time, each for 100 milliseconds.
struct Transfers {
  void Run(const Limits& limits) {
    const ULONGLONG start = sys::Uptime();
    for (; taken < 300 && Now() - start < 100 * kMinute; clock.Sleep(10)) {
      while (!ends.empty() && *ends.begin() <= Now()) {
        paces.NoteTaken("ann", *ends.begin() - 100);
        ends.erase(ends.begin());
        ++taken;
      }
      while (taken + ends.size() < 300 && ends.size() < 20 && paces.MayBegin("ann")) Begin(limits);
    }
    time = Now() - start;
  }
  void Begin(const Limits& limits) {
    paces.NoteBeginning("ann");
    if (taken >= 10 && outage_end == 0) outage_end = Now() + limits.outage;
    if (Now() - period_start >= limits.period) period_start = Now(), in_period = 0;
    const bool is_refused = Now() < outage_end || in_period >= limits.mails;
    in_period += !is_refused || limits.counts_refused;
    refusals += is_refused;
    is_refused ? paces.NotePutOff("ann") : void(ends.insert(Now() + 100));
  }
  static ULONGLONG Now() { return sys::Uptime(); }

  testing_support::TestClock clock;
  smtp::Paces paces;
  ULONGLONG time = 0, period_start = 0, outage_end = 0;
  size_t in_period = 0, taken = 0, refusals = 0;
  std::multiset<ULONGLONG> ends;  // of the mails that are there
};

TEST(PacesTest, AServerGetsMailAsFastAsItTakesIt) {
  for (const Limits& limits : kCases) {
    Transfers transfers;
    transfers.Run(limits);
    EXPECT_EQ(transfers.taken, 300u) << limits.name;
    EXPECT_LE(transfers.time, limits.best * 6 / 5) << limits.name;
    EXPECT_LE(transfers.refusals, limits.refusals) << limits.name;
  }
}

TEST(PacesTest, WhoSendsNoMoreIsForgotten) {
  testing_support::TestClock clock;
  smtp::Paces paces;
  for (int i = 0; i < 5; ++i) paces.NotePutOff("ann");
  EXPECT_TRUE(paces.HasStopped());
  clock.Sleep(10 * kMinute);
  paces.NoteBeginning("ann");
  clock.Sleep(10 * kMinute);
  EXPECT_TRUE(paces.HasStopped());
  clock.Sleep(10 * kMinute);
  EXPECT_FALSE(paces.HasStopped());
}

}  // namespace
