// Tests of waiting for events and timers.
#include "platform/system/wait.h"

#include <gtest/gtest.h>

#include <thread>

namespace {

using sys::Event;
using sys::WaitFor;
using sys::WaitForAny;

TEST(WaitTest, TakesTheSignalOfAnAutomaticEventOnly) {
  Event automatic(false, true), manual(true);
  EXPECT_TRUE(WaitFor(automatic, 0));
  EXPECT_FALSE(WaitFor(automatic, 0));
  EXPECT_FALSE(WaitFor(manual, 1));
  automatic.Set();
  automatic.Set();
  manual.Set();
  // The manual event comes first and stays signalled, and the automatic one keeps its signal for
  // the next wait.
  EXPECT_EQ(WaitForAny({&manual, &automatic}, 0), 0u);
  EXPECT_EQ(WaitForAny({&automatic, &manual}, 0), 0u);
  EXPECT_EQ(WaitForAny({&automatic, &manual}, 0), 1u) << "set twice is set once";
  manual.Reset();
  EXPECT_EQ(WaitForAny({&automatic, &manual}, 0), std::nullopt);
}

TEST(WaitTest, WakesOneThreadForEachSignal) {
  constexpr int kThreads = 4;
  Event go(false), done(false), end(true);
  std::atomic<int> woken = 0;
  std::vector<std::thread> threads;
  for (int i = 0; i < kThreads; ++i) {
    threads.emplace_back([&] {
      // The end has the lower index, so it wins over a go that is signalled too. It is a manual
      // event because all four threads have to see it.
      while (WaitForAny({&end, &go}) == 1u) {
        ++woken;
        done.Set();
      }
    });
  }
  for (int i = 1; i <= 100; ++i) {
    go.Set();
    ASSERT_TRUE(WaitFor(done, 10000));
    // The count rises before done is set; a second thread woken by the same signal would make it
    // exceed i.
    ASSERT_EQ(woken, i);
  }
  end.Set();
  for (std::thread& thread : threads) thread.join();
}

}  // namespace
