// Whose turn it is.
#include "platform/smtp/service/turns.h"

#include <gtest/gtest.h>

#include <set>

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

}  // namespace
