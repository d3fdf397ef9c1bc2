// The Bayesian filter's page.
#include "console/testing/console_test.h"
#include "outside/spamcore/testing/training.h"
#include "platform/system/file.h"

namespace console {
namespace {

using namespace spamcore_testing;
using testing::ElementsAre;
using ui::user::Click;

class BayesianPageTest : public ConsoleTest {
 protected:
  ui::Page& Open() { return OpenPage("Anti-spam/Filters/Bayesian filter", 101); }
  std::vector<std::string> Switch() const { return Stored(u"SELECT * FROM antispam2_spamfilter", {u"enable"}); }

  const Files files_;
};

// A no must leave neither a tick nor a modified page. The second box is given no answer of its
// own, and the tick stands.
TEST_F(BayesianPageTest, SwitchingAnUntaughtFilterOnAsksFirst) {
  ui::Page& page = Open();
  host_.ExpectBox(380, ui::kNo);
  Click(page.Button(1092));
  EXPECT_FALSE(page.Button(1092).checked());
  EXPECT_FALSE(page.modified());
  host_.ExpectBox(380);
  Click(page.Button(1092));
  ASSERT_TRUE(page.sheet()->Ok());
  EXPECT_THAT(Switch(), ElementsAre("1"));
}

TEST_F(BayesianPageTest, OneThatIsOnAndJudgesNothingCanBeSwitchedOffAtOnce) {
  // The order matters: the first round meets an untaught filter and gets 382, then the last line
  // of the body spoils the weights file, so the second round gets 379.
  for (const int question : {382, 379}) {
    config_->Execute(u"UPDATE antispam2_spamfilter SET enable = 1");
    host_.ExpectBox(question);
    Open().sheet()->Ok();
    EXPECT_THAT(Switch(), ElementsAre("1"));
    host_.ExpectBox(question, ui::kNo);
    ui::Page& page = Open();
    // The 0 is in the table before OK or Apply is pressed, because the page saves the removed tick
    // while it opens.
    EXPECT_THAT(Switch(), ElementsAre("0"));
    EXPECT_FALSE(page.modified());
    page.sheet()->Cancel();
    sys::ReplaceFile(files_.weights, "damaged");
  }
}

TEST_F(BayesianPageTest, ATaughtOneShowsItsCountsAndAsksNothing) {
  // The two counts differ, 101 and 102, so fields that were mixed up would fail the test.
  ASSERT_EQ(Teach(files_.spam, Texts(SpamText, 101)), S_OK);
  ASSERT_EQ(Teach(files_.good, Texts(GoodText, 102)), S_OK);
  ASSERT_EQ(MakeWeights(), S_OK);
  ui::Page& page = Open();
  EXPECT_EQ(page.Edit(1107).text(), u"101");
  EXPECT_EQ(page.Edit(1108).text(), u"102");
  Click(page.Button(1092));
  EXPECT_TRUE(page.modified());
}

}  // namespace
}  // namespace console
