#include "platform/smtp/service/appetite.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

constexpr ULONGLONG kMinute = 60'000;
constexpr DWORD kMostPlaces = 20;

struct Limits {
  const char* name;
  size_t connections;
  size_t mails;  // in each period
  ULONGLONG period;
  ULONGLONG time;  // that it takes for a mail
  ULONGLONG best;  // for 300 of them
  size_t refusals;
  size_t one_of = 1'000'000;  // which it always refuses, and takes the next
  ULONGLONG outage = 0;       // that begins after half a second
};

const Limits kCases[] = {
    {"no limit", 1000, 1000, kMinute, 100, 1'500, 0},
    {"1 connection", 1, 1000, kMinute, 100, 30'000, 30},
    {"3 connections", 3, 1000, kMinute, 300, 30'000, 30},
    {"10 connections", 10, 1000, kMinute, 1000, 30'000, 20},
    {"30 a minute", 1000, 30, kMinute, 100, 9 * kMinute, 100},
    {"10 a minute", 1000, 10, kMinute, 100, 29 * kMinute, 250},
    {"5 in 10 seconds", 1000, 5, kMinute / 6, 100, 59 * kMinute / 6, 200},
    {"30 a minute on 3 connections", 3, 30, kMinute, 1000, 9 * kMinute, 100},
    {"one of five is refused", 1000, 1000, kMinute, 100, 30'000, 100, 5},
    {"an outage", 1000, 1000, kMinute, 100, 110'000, 60, 1'000'000, 100'000},
};

// A service that has 300 mails for such a server, step by step.
struct Transfers {
  void Run(const Limits& limits) {
    for (now = 1; taken < 300 && now < 100 * kMinute; now += 10) {
      while (!ends.empty() && ends.front() <= now) End();
      if (now % 1000 == 1) appetite.Look(now);
      while (taken + ends.size() < 300 && MayBegin()) Begin(limits);
    }
  }
  bool MayBegin() const {
    return appetite.is_closed() ? now >= next_try
                                : ends.size() < appetite.places() &&
                                      now >= last_beginning + appetite.PauseFor(300 - taken - ends.size());
  }
  void Begin(const Limits& limits) {
    last_beginning = now;
    next_try = now + 2000;
    if (now - period_start >= limits.period) period_start = now, in_period = 0;
    const bool is_out = now > 500 && now < 500 + limits.outage;
    const bool is_too_many = ends.size() >= limits.connections || ++tries % limits.one_of == 0 || is_out;
    if (is_too_many || in_period >= limits.mails) {
      ++refusals;
      appetite.NotePutOff(now, is_too_many, DWORD(ends.size()));
      return;
    }
    ++in_period;
    ends.push_back(now + limits.time);
  }
  void End() {
    ends.erase(ends.begin());
    ++taken;
    appetite.NoteDecision(now, false);
  }

  smtp::Appetite appetite{kMostPlaces};
  ULONGLONG now = 0, last_beginning = 0, next_try = 0, period_start = 0;
  size_t in_period = 0, taken = 0, refusals = 0, tries = 0;
  std::vector<ULONGLONG> ends;  // of the mails that are there
};

TEST(AppetiteTest, AServerGetsMailAsFastAsItTakesIt) {
  for (const Limits& limits : kCases) {
    Transfers transfers;
    transfers.Run(limits);
    EXPECT_EQ(transfers.taken, 300u) << limits.name;
    EXPECT_LE(transfers.now, limits.best * 6 / 5) << limits.name;
    EXPECT_LE(transfers.refusals, limits.refusals) << limits.name;
  }
}

// Or it would get all again at once that it takes in a minute, and others would wait for the next one.
TEST(AppetiteTest, MailIsSpreadOutAfterALimitThatTheServerNames) {
  for (const bool has_named_limit : {false, true}) {
    smtp::Appetite appetite(kMostPlaces);
    for (int i = 0; i < 60; ++i) appetite.NoteDecision(1, false);
    appetite.Close(1);
    appetite.NoteDecision(kMinute, has_named_limit);
    EXPECT_EQ(appetite.PauseFor(300) > 500, has_named_limit);
  }
}

}  // namespace
