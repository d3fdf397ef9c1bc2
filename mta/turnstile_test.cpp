// Tests of the turnstile before an engine.
#include "mta/turnstile.h"

#include <gtest/gtest.h>

namespace {

TEST(TurnstileTest, EachGetsHisOwnOutcomeOneAtATime) {
  constexpr int kThreads = 6, kRounds = 100;
  Turnstile turnstile;
  int passed = 0;
  const auto pass_often = [&](int who) {
    for (int i = 0; i < kRounds; ++i) {
      int thrown = -1;
      try {
        turnstile.Pass([&] {
          // Read before the yield and written after it: two works at a time would overwrite each
          // other's count, and the sum would fall short of 6 * 100 = 600.
          const int before = passed;
          std::this_thread::yield();
          turnstile.Pass([&] { passed = before + 1; });
          // The thrown number tells whether an exception has reached the very thread that brought
          // the work.
          if (i % 2) throw who;
        });
      } catch (int whose) {
        thrown = whose;
      }
      EXPECT_EQ(thrown, i % 2 ? who : -1);
    }
  };
  {
    std::vector<std::jthread> threads;
    for (int who = 0; who < kThreads; ++who) threads.emplace_back(pass_often, who);
  }
  EXPECT_EQ(passed, kThreads * kRounds);
}

TEST(TurnstileTest, ShortWorkNeedNotWaitForLong) {
  Turnstile turnstile;
  std::string order;
  std::vector<std::jthread> threads;
  const auto come = [&](char name, bool is_long) {
    threads.emplace_back([&, name, is_long] { turnstile.Pass([&, name] { order += name; }, is_long); });
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
  };
  // This work holds the way while the three arrive 50 ms apart. The short c then overtakes a and
  // b, which keep their order.
  turnstile.Pass([&] {
    come('a', true);
    come('b', true);
    come('c', false);
  });
  // Joins the threads, so that the order is complete when it is read.
  threads.clear();
  EXPECT_EQ(order, "cab");
}

}  // namespace
