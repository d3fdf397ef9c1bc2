#include "scanhost/mail_room.h"

#include <gtest/gtest.h>

#include <optional>
#include <thread>

#include "platform/system/long_wait.h"

namespace {

TEST(MailRoomTest, ALargeMailWaitsForTheOneBeforeItAndASmallOneForNobody) {
  constexpr ULONGLONG kMegabyte = 1 << 20;
  std::atomic<bool> waits = false, is_in = false, is_first_hurried = false;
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
  const sys::LongWait name_server;  // of those before it
  fifth.join();
  EXPECT_TRUE(is_in);
}

}  // namespace
