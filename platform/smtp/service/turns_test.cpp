// Whose mail comes next.
#include "platform/smtp/service/turns.h"

#include <gtest/gtest.h>

#include <set>

namespace {

// Each of them has an address that nobody has seen, and one comes for each that is served.
TEST(Turns, AStreamOfNewcomersKeepsNobodyOut) {
  smtp::Turns turns;
  const auto come = [&](const std::string& party) { turns.Add({.id = party, .party = party, .is_own = false}); };
  come("regular");
  ASSERT_EQ(turns.TakeNext().id, "regular");
  come("regular");
  come("x");
  EXPECT_EQ(turns.TakeNext().id, "x") << "a newcomer waits for nobody who had a turn";
  come("late newcomer");
  std::set<std::string> served;
  for (int i = 0; i < 12'000; ++i) {
    come("a" + std::to_string(i));
    served.insert(turns.TakeNext().id);
  }
  EXPECT_TRUE(served.contains("regular"));
  EXPECT_TRUE(served.contains("late newcomer"));
}

}  // namespace
