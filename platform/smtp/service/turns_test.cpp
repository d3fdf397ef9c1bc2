// Whose turn it is.
#include "platform/smtp/service/turns.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <mutex>
#include <set>
#include <thread>
#include <vector>

#include "platform/smtp/service/schedule.h"

namespace {

using smtp::Standing;

class TurnsTest : public testing::Test {
 protected:
  void Come(const std::string& party, Standing standing = Standing::kStranger) { turns_.Add({party, standing}, party); }
  std::string Next() {
    return turns_.TakeNext([](const std::string&) { return true; }).value_or("");
  }

  smtp::Turns<std::string> turns_;
};

// Each of them has an address that nobody has seen, and one comes for each that is served.
TEST_F(TurnsTest, AStreamOfNewcomersKeepsNobodyOut) {
  Come("regular");
  ASSERT_EQ(Next(), "regular");
  Come("regular");
  Come("x");
  EXPECT_EQ(Next(), "x") << "a newcomer waits for nobody who had a turn";
  Come("late newcomer");
  std::set<std::string> served;
  for (int i = 0; i < 12'000; ++i) {
    Come("a" + std::to_string(i));
    served.insert(Next());
  }
  EXPECT_TRUE(served.contains("regular"));
  EXPECT_TRUE(served.contains("late newcomer"));
}

TEST_F(TurnsTest, StrangersHoldUpNobodyElse) {
  for (int i = 0; i < 1000; ++i) Come("stranger" + std::to_string(i));
  Come("own", Standing::kOwn);
  const std::string first = Next(), second = Next();
  EXPECT_TRUE(first == "own" || second == "own");
}

// As after an outage of the mail server, when hundreds of known senders' mails wait for it.
TEST(ScheduleTest, KnownSendersHoldUpNoNewcomer) {
  using namespace std::chrono_literals;
  std::mutex lock;
  std::vector<std::string> served;
  smtp::Schedule mails;
  const auto send = [&](const std::string& party) {
    mails.Add({party}, [&, party](bool) {
      std::this_thread::sleep_for(5ms);
      const std::lock_guard hold(lock);
      return served.push_back(party), true;
    });
  };
  const auto count = [&] {
    const std::lock_guard hold(lock);
    return ssize(served);
  };
  const auto await = [&](ssize_t all) {
    for (int i = 0; i < 6'000 && count() < all; ++i) std::this_thread::sleep_for(10ms);
  };
  mails.Start(20, 400, 10s);
  for (int i = 0; i < 40; ++i) send("known" + std::to_string(i));
  await(40);
  for (int i = 0; i < 1'200; ++i) send("known" + std::to_string(i % 40));
  const ssize_t before = count();
  send("newcomer");
  await(1'241);
  mails.Stop();
  EXPECT_LT(std::ranges::find(served, "newcomer") - served.begin(), before + 100);
}

}  // namespace
