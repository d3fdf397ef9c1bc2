/*
 * Drives Paces on a test clock against servers that refuse, and counts how long the mails take and
 * how often the server is asked in vain. The first test simulates servers with limits and outages;
 * the others ask once a second in a plain loop and always get a refusal. Each round keeps the
 * order that Paces needs: MayBegin, then NoteBeginning, then the outcome by NoteTaken, NotePutOff
 * or Close. The outcome decides when MayBegin agrees again.
 */
#include "platform/smtp/service/paces.h"

#include <gtest/gtest.h>

#include <deque>

#include "platform/system/uptime.h"
#include "platform/testing/clock.h"

namespace {

constexpr ULONGLONG kSecond = 1'000, kMinute = 60 * kSecond, kHour = 60 * kMinute;

struct Limits {
  const char* name;
  size_t mails;  // in each period, from the first of them on
  ULONGLONG period;
  bool slides = false;   // the period, so that whoever is refused and goes on asking gets nothing
  ULONGLONG outage = 0;  // that begins after ten mails
  size_t outages = 1;    // each after ten more
  ULONGLONG best;        // for 300 mails
  size_t refusals;
};

// For a fixed period, `best` is when the last one starts: 300 mails at 30 a minute fill ten
// periods, and the tenth starts after 9 minutes. Sliding limits get more, 6 minutes where 60 a
// minute would need 4.
const Limits kCases[] = {
    {.name = "30 a minute", .mails = 30, .period = kMinute, .best = 9 * kMinute, .refusals = 120},
    {.name = "10 a minute", .mails = 10, .period = kMinute, .best = 29 * kMinute, .refusals = 300},
    {.name = "5 in 10 seconds", .mails = 5, .period = 10 * kSecond, .best = 590 * kSecond, .refusals = 300},
    {.name = "60 tries a minute", .mails = 60, .period = kMinute, .slides = true, .best = 6 * kMinute, .refusals = 100},
    {.name = "100 tries an hour", .mails = 100, .period = kHour, .slides = true, .best = 4 * kHour, .refusals = 300},
    {.name = "an outage",
     .mails = 1000,
     .period = kHour,
     .outage = 100 * kSecond,
     .best = 105 * kSecond,
     .refusals = 60},
    {.name = "two outages",
     .mails = 1000,
     .period = kHour,
     .outage = 100 * kSecond,
     .outages = 2,
     .best = 210 * kSecond,
     .refusals = 120},
    {.name = "a short outage",
     .mails = 1000,
     .period = kHour,
     .outage = 5 * kSecond,
     .best = 20 * kSecond,
     .refusals = 60},
    {.name = "a long outage",
     .mails = 1000,
     .period = 2 * kHour,
     .outage = kHour,
     .best = 65 * kMinute,
     .refusals = 120},
};

// A service that has 300 mails for such a server, of which 20 can be there at a time, each for 100 milliseconds.
struct Transfers {
  void Run(const Limits& limits) {
    const ULONGLONG start = sys::Uptime();
    // Gives up at twice the best time, so mails that get stuck fail the test instead of keeping it
    // in the loop.
    for (; taken < 300 && Now() - start < 2 * limits.best; clock.Sleep(10)) {
      while (!ends.empty() && ends.front() <= Now()) {
        // Each mail ends 100 milliseconds after its beginning, and Paces wants the beginning: one
        // from before the stop must not end it.
        paces.NoteTaken("ann", ends.front() - 100);
        ends.pop_front();
        ++taken;
      }
      while (taken + ends.size() < 300 && ends.size() < 20 && paces.MayBegin("ann")) Begin(limits);
    }
    time = Now() - start;
  }
  void Begin(const Limits& limits) {
    paces.NoteBeginning("ann");
    // Without an outage this sets the end to now, which refuses nothing.
    if (outages < limits.outages && taken >= 10 * (outages + 1)) ++outages, outage_end = Now() + limits.outage;
    const auto is_over = [&](ULONGLONG begun) { return Now() - begun >= limits.period; };
    while (!period.empty() && is_over(period.front())) limits.slides ? period.pop_front() : period.clear();
    const bool is_refused = Now() < outage_end || period.size() >= limits.mails;
    // Where the period slides, refused tries count too, so asking on keeps it full.
    if (limits.slides || !is_refused) period.push_back(Now());
    refusals += is_refused;
    // The count makes a new name for each refused mail. Paces counts different mails, and the
    // fifth in a row stops the sender.
    is_refused ? paces.NotePutOff("ann", std::to_string(refusals), "Enough") : ends.push_back(Now() + 100);
  }
  static ULONGLONG Now() { return sys::Uptime(); }

  testing_support::TestClock clock;
  smtp::Paces paces;
  ULONGLONG time = 0, outage_end = 0;
  size_t taken = 0, refusals = 0, outages = 0;
  std::deque<ULONGLONG> period;  // what counts
  std::deque<ULONGLONG> ends;    // of the mails that are there
};

TEST(PacesTest, AServerGetsMailAsFastAsItTakesIt) {
  for (const Limits& limits : kCases) {
    Transfers transfers;
    transfers.Run(limits);
    EXPECT_EQ(transfers.taken, 300u) << limits.name;
    // A fifth more than the best is allowed, so 9 minutes may become 10.8.
    EXPECT_LE(transfers.time, limits.best * 6 / 5) << limits.name;
    EXPECT_LE(transfers.refusals, limits.refusals) << limits.name;
  }
}

// One of all asks. Each has a mail that is put off again and again, and the server takes those of others.
TEST(PacesTest, AServerThatRefusesIsAskedLessAndLessOften) {
  testing_support::TestClock clock;
  smtp::Paces paces;
  const std::string senders[] = {"ann", "bob", "cy", "di", "eve"};
  size_t questions = 0;
  for (ULONGLONG hour = 1; hour <= 5; ++hour) {
    questions = 0;
    for (; sys::Uptime() < hour * kHour; clock.Sleep(1000)) {
      for (const std::string& sender : senders) {
        if (!paces.MayBegin(sender)) continue;
        paces.NoteBeginning(sender);
        paces.NotePutOff(sender, std::to_string(++questions), "Not now");
      }
    }
    // All five are stopped within seconds and then share one clock. The pause is a twelfth of the
    // time since, from 2 seconds to 10 minutes, so the first hour has the most questions; after
    // two hours about six an hour are left.
    EXPECT_LE(questions, hour == 1 ? 120u : 20u) << hour;
  }
  EXPECT_LE(questions, 10u);
  EXPECT_EQ(paces.Refusal("ann"), "Not now");
  EXPECT_EQ(paces.Refusal("joe"), std::nullopt);
  EXPECT_TRUE(paces.MayBegin("joe"));
  // The fifth stops joe and sets the shared clock back to now, so the next question is due after
  // the shortest pause of 2 seconds, not after the 10 minutes the others had reached.
  for (int i = 0; i < 5; ++i) paces.NotePutOff("joe", std::to_string(i), "Not now");
  clock.Sleep(2 * kSecond);
  EXPECT_TRUE(paces.MayBegin("joe")) << "he waits for nobody who has waited for hours";
  // Longer than the 15 minutes for which Paces remembers a sender who no longer asks, even a
  // stopped one.
  clock.Sleep(20 * kMinute);
  EXPECT_FALSE(paces.HasStopped()) << "they send no more";
}

TEST(PacesTest, WhoeverLetsNobodyBeginIsAskedByOneMailOfAll) {
  testing_support::TestClock clock;
  for (const bool refuses_login : {false, true}) {
    smtp::Paces paces;
    size_t questions = 0;
    // The clock runs on from the first round to the second, so each counts its five hours from its
    // own start.
    for (const ULONGLONG start = sys::Uptime(); sys::Uptime() < start + 5 * kHour; clock.Sleep(1000)) {
      for (const char* sender : {"", "ann"}) {
        if (!paces.MayBegin(sender)) continue;
        paces.NoteBeginning(sender);
        paces.Close("Go away", refuses_login);
        ++questions;
      }
    }
    // A refused login is asked again after as long as it has lasted, from 2 to 30 minutes: at
    // about 0, 2, 4, 8, 16 and 32 minutes, then every 30. Other refusals wait only a twelfth of
    // that time, 10 minutes at most.
    EXPECT_LE(questions, refuses_login ? 20u : 150u);
    EXPECT_EQ(paces.Refusal(""), "Go away");
    EXPECT_TRUE(paces.Open());
    // Close gave neither sender a pace of his own, so both may begin as soon as the common door is
    // open.
    EXPECT_TRUE(paces.MayBegin("") && paces.MayBegin("ann"));
  }
}

}  // namespace
