// Training changes the verdicts of a running service.
#include <gmock/gmock.h>

#include <filesystem>

#include "outside/spamcore/testing/training.h"
#include "platform/system/file.h"
#include "tests/learnt_letters.h"
#include "tests/served_suite.h"

namespace {

using namespace spamcore_testing;
using namespace suite_testing;
using testing::HasSubstr;

// The first test is one story whose steps build on each other: taught mails add up from 99 to 100
// of each kind, so no step can be moved or left out.
class BayesianFilter : public testing::Test, protected ServedSuite {
 protected:
  bool Tags(std::string (*make)(int)) const { return IsTagged(Deliver(LetterOf(make, 1000))); }

  // Both counts must match exactly, so weights made from 99 spam and no good mails do not yet pass
  // for 99.
  bool WeightsKnow(DWORD mails_of_each_kind) const {
    DWORD filterable, spam, good, tokens;
    SpamcoreLW::FilterableWeightsFile(files_.weights.c_str(), &filterable, &spam, &good, &tokens);
    return spam == mails_of_each_kind && good == mails_of_each_kind;
  }

  const Files files_;
};

TEST_F(BayesianFilter, LearnsWhileTheServiceRuns) {
  Configure(u"UPDATE antispam2_spamfilter SET enable = 1, merge_interval = 1000");
  Configure(u"UPDATE edt SET spamscore = 0");  // which knows such spam untaught
  LogAll();
  Start();
  EXPECT_FALSE(Tags(SpamText));

  ASSERT_EQ(Teach(files_.spam, TokenTexts(SpamText, 99)), S_OK);
  ASSERT_EQ(Teach(files_.good, TokenTexts(GoodText, 99)), S_OK);
  // The weights are awaited first, because an untagged mail proves nothing while the 99 are not
  // learnt.
  EXPECT_TRUE(Within([&] { return WeightsKnow(99); }));
  EXPECT_TRUE(Within([&] { return !Tags(SpamText) && Log("ase_bayesian").find("[HAM]") != std::string::npos; }));
  EXPECT_THAT(Log("ase_bayesian"), testing::Not(HasSubstr("[SPAM]")));

  // One more of each kind makes 100, and the verdict turns: at 99 the log still said [HAM].
  ASSERT_EQ(Teach(files_.spam, TokenTexts(SpamText, 1, 99)), S_OK);
  ASSERT_EQ(Teach(files_.good, TokenTexts(GoodText, 1, 99)), S_OK);
  EXPECT_TRUE(Within([&] { return Tags(SpamText); }));
  EXPECT_FALSE(Tags(GoodText));

  Stop();
  EXPECT_THAT(Scan(LetterOf(SpamText, 1000)), HasSubstr("tagged by Bayesian Filter (The mail resembles the spam"));
  EXPECT_THAT(Scan(LetterOf(GoodText, 1000)), testing::Not(HasSubstr("tagged")));
  EXPECT_TRUE(Within([&] { return Hosts().empty(); }));
  Start();
  EXPECT_TRUE(Tags(SpamText));

  // Fifty copies of the text that was just tagged, taught as good, must turn the verdict back
  // without a restart.
  ASSERT_EQ(Teach(files_.good, std::vector(50, TokenTexts(SpamText, 1, 1000)[0])), S_OK);
  EXPECT_TRUE(Within([&] { return !Tags(SpamText); }));
}

TEST_F(BayesianFilter, TheServiceRemovesWhatAKilledTrainerLeft) {
  const std::filesystem::path left = std::filesystem::path(files_.spam).replace_filename(".{A}");
  ASSERT_TRUE(sys::ReplaceFile(left, "half a token file"));
  // Dated back before the start, so that it cannot pass for the file of a trainer still at work.
  std::filesystem::last_write_time(left, std::chrono::file_clock::now() - std::chrono::days(2));
  Start();
  EXPECT_TRUE(Within([&] { return !std::filesystem::exists(left); }));
  Stop();
}

}  // namespace
