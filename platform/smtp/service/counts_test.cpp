#include "platform/smtp/service/counts.h"

#include <gtest/gtest.h>

#include <thread>

namespace {

// Who had less than nothing in the queue got no more mail in for half a day.
TEST(CountsTest, WhatHasGoneIsForgottenWithItsComing) {
  constexpr std::chrono::milliseconds kPeriod{400};
  smtp::Counts counts(kPeriod.count());
  counts.Add("a", 5);
  std::this_thread::sleep_for(kPeriod / 2);
  counts.Add("a", -5);
  EXPECT_EQ(counts.Of("a"), 0);
  std::this_thread::sleep_for(kPeriod / 2);
  EXPECT_EQ(counts.Of("a"), 0);
}

TEST(CountsTest, ARestartChangesNothing) {
  smtp::Counts before(1000), after(1000);
  before.Add("192.0.2.7", 5);
  before.Add("a b.eml", 1);
  after.AddLines(before.Lines() + "192.0.2.8\n");  // as an older version wrote it
  EXPECT_EQ(after.Of("192.0.2.7"), 5);
  EXPECT_EQ(after.Of("a b.eml"), 1);
  EXPECT_EQ(after.Of("192.0.2.8"), 1);
}

}  // namespace
