// Tests of what the service tells about its settings while it runs.
#include "command/settings_notice.h"

#include <gmock/gmock.h>

#include "platform/ado/open_file.h"
#include "platform/system/file.h"
#include "platform/testing/clock.h"
#include "platform/testing/installation.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// The members are built in the order of declaration and destroyed in reverse, so notice_ has to
// stay last: it finds the installation, the clock and the list ready, and it is gone before any of
// them.
class SettingsNoticeTest : public testing::Test {
 protected:
  // What has been told after some minutes, which end early with so many lines.
  std::vector<std::string> PassMinutes(size_t expected) {
    const auto told = [this] {
      const std::lock_guard hold(lock_);
      return lines_;
    };
    // Each turn moves the clock on and then really sleeps for a millisecond, so that other threads
    // get to run. With an expected count of 0 this loop ends at once.
    for (int i = 0; i < 6000 && told().size() < expected; ++i, usleep(1000)) clock_.Sleep(5000);
    // Twenty more turns give a surplus line time to appear; without them a notice that repeats
    // itself would go unseen.
    for (int i = 0; i < 20; ++i, usleep(1000)) clock_.Sleep(5000);
    return told();
  }

  const testing_support::TestInstallation installation_;
  const std::string file_ = sys::JoinPath(installation_.folder(), sys::kConfigDatabase);

 private:
  testing_support::TestClock clock_;
  std::mutex lock_;
  std::vector<std::string> lines_;
  const SettingsNotice notice_{[this](std::string_view line) {
    const std::lock_guard hold(lock_);
    lines_.emplace_back(line);
  }};
};

TEST_F(SettingsNoticeTest, TellsOnceThatALockStaysAndOnceThatItIsGone) {
  EXPECT_THAT(PassMinutes(0), IsEmpty());
  const com::Ptr<_Connection> holder = ado::OpenConfiguration();
  // The transaction stays open, and the file locked, until holder is closed.
  holder->Execute(u"BEGIN EXCLUSIVE");
  EXPECT_THAT(PassMinutes(1), ElementsAre(HasSubstr("is locked")));
  holder->Close();
  // The list is not emptied between calls, so the first line is expected again.
  EXPECT_THAT(PassMinutes(2), ElementsAre(HasSubstr("is locked"), HasSubstr("no longer locked")));
}

TEST_F(SettingsNoticeTest, TellsOnceOfATornPageAndOnceThatItIsMended) {
  const std::string whole = sys::ReadWholeFile(file_).value();
  // Only the last 4096 bytes change; the length and the header at the front stay.
  ASSERT_TRUE(sys::ReplaceFile(file_, std::string(whole).replace(whole.size() - 4096, 4096, 4096, '\xFF')));
  EXPECT_THAT(PassMinutes(1), ElementsAre(HasSubstr("config.mdb is damaged.")));
  ASSERT_TRUE(sys::ReplaceFile(file_, whole));
  EXPECT_THAT(PassMinutes(2), ElementsAre(HasSubstr("is damaged"), HasSubstr("no longer damaged")));
}

}  // namespace
