// Tests of the notice that config.mdb stays locked.
#include "command/lock_notice.h"

#include <gmock/gmock.h>

#include "platform/ado/open_file.h"
#include "platform/testing/clock.h"
#include "platform/testing/installation.h"

namespace {

TEST(LockNoticeTest, TellsOnceThatTheLockStaysAndOnceThatItIsGone) {
  const testing_support::TestInstallation installation;
  testing_support::TestClock clock;
  std::atomic<int> lines = 0;
  const LockNotice notice([&](std::string_view) { ++lines; });
  const auto pass_minutes = [&](int expected) {
    // Each turn moves the test's clock by one period of the timer and then gives other threads a
    // real millisecond to run. It ends early once the expected lines are there.
    for (int i = 0; i < 6000 && lines < expected; ++i, usleep(1000)) clock.Sleep(5000);
    // Ten more periods would bring out a repeated line, which the returned count then shows.
    for (int i = 0; i < 10; ++i, usleep(1000)) clock.Sleep(5000);
    return lines.load();
  };
  EXPECT_EQ(pass_minutes(0), 0);
  const com::Ptr<_Connection> holder = ado::OpenConfiguration();
  holder->Execute(u"BEGIN EXCLUSIVE");
  EXPECT_EQ(pass_minutes(1), 1);
  holder->Close();
  EXPECT_EQ(pass_minutes(2), 2);
}

}  // namespace
