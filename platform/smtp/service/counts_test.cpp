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

}  // namespace
