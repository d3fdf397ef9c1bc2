/*
 * Checks the room's rules with real threads: who waits, who passes, and in what order. Listeners
 * on the waiting threads show when a wait has begun, so the checks start from a known state. The
 * places made directly in a test's body belong to its own thread.
 */
#include "scanhost/mail_room.h"

#include <gtest/gtest.h>

#include <list>
#include <optional>
#include <thread>

#include "platform/system/long_wait.h"

namespace {

TEST(MailRoomTest, ALargeMailWaitsForTheOneBeforeItAndASmallOneForNobody) {
  constexpr ULONGLONG kMegabyte = 1 << 20;
  std::atomic<bool> waits = false, is_in = false, is_first_hurried = false;
  // The 45 MB mail exceeds the whole room but enters, as nothing is taken yet; 45 + 2 MB then
  // keeps the second out, and its turn calls the hurry function.
  MailRoom room(10 * kMegabyte, [&] { is_first_hurried = true; });
  std::optional<MailRoom::Place> first(std::in_place, &room, 45 * kMegabyte);
  std::jthread second([&] {
    const sys::LongWaitListener listener([&](bool begins) { waits = begins; });
    const MailRoom::Place place(&room, 2 * kMegabyte);
    is_in = true;
  });
  while (!is_first_hurried) std::this_thread::yield();
  EXPECT_TRUE(waits);
  const MailRoom::Place small(&room, 1000);
  EXPECT_FALSE(is_in);
  first.reset();
  second.join();
  EXPECT_TRUE(is_in);
  EXPECT_FALSE(waits);
}

TEST(MailRoomTest, FewLargeMailsAreAtWorkAtATime) {
  constexpr ULONGLONG kSize = 2 << 20;
  MailRoom room(100 * kSize, [] { ADD_FAILURE() << "there is memory"; });
  const MailRoom::Place first(&room, kSize), second(&room, kSize), third(&room, kSize), fourth(&room, kSize);
  std::atomic<bool> waits = false, is_in = false;
  std::jthread fifth([&] {
    const sys::LongWaitListener listener([&](bool begins) { waits = begins; });
    const MailRoom::Place place(&room, kSize);
    is_in = true;
  });
  while (!waits) std::this_thread::yield();
  EXPECT_FALSE(is_in);
  // While this lives, the places of this thread count as waiting, so at_work_ falls below four.
  const sys::LongWait name_server;  // of those before it
  fifth.join();
  EXPECT_TRUE(is_in);
}

TEST(MailRoomTest, SmallerMailsGoFirstAndShutNoneOut) {
  constexpr int kSmaller = 30;
  MailRoom room(1, [] {});  // one at a time
  std::optional<MailRoom::Place> first(std::in_place, &room, 50 << 20);
  std::vector<int> came;  // guarded by their places
  std::atomic<int> waiting = 0;
  std::list<std::jthread> threads;
  for (int i = 0; i <= kSmaller; ++i) {
    threads.emplace_back([&, megabytes = i == 0 ? 40 : 2] {
      // Adds 1 when a wait begins and 0 when it ends.
      const sys::LongWaitListener listener([&](bool begins) { waiting += begins; });
      const MailRoom::Place place(&room, ULONGLONG(megabytes) << 20);
      came.push_back(megabytes);
    });
    while (waiting <= i) std::this_thread::yield();
  }
  std::this_thread::sleep_for(std::chrono::milliseconds(50));  // the last ones line up
  first.reset();
  threads.clear();
  // After the first mail turns_ is 1, so turns 1 to 3 take 2 MB mails and turn 4 the 40 MB one,
  // which lined up first.
  EXPECT_EQ(came.front(), 2);
  EXPECT_EQ(came.back(), 2);
}

}  // namespace
