// New rules on their way from a web server into running modules.
#include <filesystem>
#include <thread>

#include "modules/scorvane/scorvane_testing.h"
#include "modules/scorvane/shared/update_context.h"
#include "outside/scoring/scoring_testing.h"
#include "platform/testing/files.h"
#include "platform/testing/full_disk.h"

namespace scorvane {
namespace {

using testing::ElementsAre;
using testing_support::FilesIn;

// The first line is the version that the tests look for. Pills are spam under the first rules too,
// so only loans tell the two sets apart.
constexpr char kSecondRules[] = "second\nPILLS 90 text pills\nLOANS 90 text loans\n";

// Plays the updater against running modules. Fetch leaves rules and context file in the folder but
// gives no signal, so a test can still spoil files before it calls Signal.
class ScorvaneUpdateTest : public ScorvaneScene {
 protected:
  // As the task does that fetches rules, up to the signal.
  void Fetch(const std::string& name, std::string_view rules) {
    server_.PublishRules(name, rules);
    Scorvane updater(updates_);
    updater.setOption("livefeed", server_.livefeed());
    ASSERT_EQ(updater.initialize(), scoring::kSuccess);
    ASSERT_EQ(updater.retrieveRules(updates_), scoring::kSuccess);
    // The context file takes its versions from the engine, so the updater has to load what it has
    // just fetched before the file is written.
    ASSERT_EQ(updater.reloadRules(updates_), scoring::kSuccess);
    ASSERT_TRUE(CreateUpdateContextFile(updates_, updater));
  }

  // The result that the module records.
  std::string Signal() {
    // No AttemptResult is -1, so the row shows when the module has recorded a new one. The wait
    // ends after 6000 * 10 ms, about a minute, and then returns the -1.
    Configure(u"UPDATE au_profiles SET lastattemptresult = -1");
    event_->Set();
    for (int i = 0; i < 6000 && Profile(u"lastattemptresult") == "-1"; ++i) usleep(10'000);
    return Profile(u"lastattemptresult");
  }

  const std::string updates_ = Profile(u"localpath");
  const std::unique_ptr<sys::NamedEvent> event_ = CreateUpdateEvent();
  scoring_testing::RuleServer server_;
};

TEST_F(ScorvaneUpdateTest, OneSignalBringsNewRulesToEveryContextWhileMailFlows) {
  const Chain inbound, outbound(kSourceOutbound);
  EXPECT_FALSE(inbound.Judge({"loans"}));
  EXPECT_FALSE(outbound.Judge({"loans"}));
  std::jthread flow([&](std::stop_token stop) {
    // Both sets of rules catch pills, so a single miss would mean that a mail was judged without
    // rules during the change.
    for (int i = 0; i < 5000 && !stop.stop_requested(); ++i) EXPECT_TRUE(inbound.Judge({"pills"}));
  });
  Fetch("sc12.rules", kSecondRules);
  // Skips eleven records of 52 bytes. The nine bytes are the number 12 in two bytes, the six
  // letters of the version and one zero of the filling.
  EXPECT_EQ(FilesIn(updates_, kUpdateContextFile).at(0).substr(11 * 52, 9), std::string("\x0C\0second\0", 9));
  EXPECT_EQ(Signal(), "0");
  // Assigning an empty thread asks the running one to stop and joins it.
  flow = {};

  EXPECT_TRUE(inbound.Judge({"loans"}));
  EXPECT_TRUE(outbound.Judge({"loans"}));
  EXPECT_EQ(Profile(u"currentversion"), "second");
}

TEST_F(ScorvaneUpdateTest, RulesThatDoNotLoadLeaveThoseInUseAlsoForTheNextStart) {
  // The second round starts a new chain over the same update folder without fetching again, so the
  // bad file is met at a start as well.
  for (const bool is_first_start : {true, false}) {
    {
      const Chain chain;
      EXPECT_TRUE(chain.Judge({"pills"}));
      if (is_first_start) {
        Fetch("sc12.rules", kSecondRules);
        Fetch("sc13.rules", kSecondRules);
        // Cuts the file after the context file was written, which therefore still announces it.
        // The sound sc12.rules beside it must not come into use alone.
        sys::ReplaceFile(updates_ + "/sc13.rules", "second\nLOANS 90 te");
      }
      EXPECT_EQ(Signal(), "2");
      EXPECT_TRUE(chain.Judge({"pills"}));
      EXPECT_FALSE(chain.Judge({"loans"}));
    }
    EXPECT_EQ(Profile(u"currentversion"), "first");
    EXPECT_THAT(FilesIn(core_), ElementsAre(kFirstRules));
  }
}

TEST_F(ScorvaneUpdateTest, AFileThatCannotBeCopiedFailsTheWholeMerge) {
  const Chain chain;
  EXPECT_TRUE(chain.Judge({"pills"}));
  Fetch("sc12.rules", kSecondRules);
  // The filling makes this file larger than the 1'500'000 given to FullDisk, while sc12.rules is
  // far smaller.
  Fetch("sc13.rules", "third\nWATCHES 90 text watches\n" + std::string(2'000'000, '#'));
  {
    const testing_support::FullDisk full(1'500'000);
    EXPECT_EQ(Signal(), "2");
  }
  EXPECT_FALSE(chain.Judge({"loans"}));
  EXPECT_THAT(FilesIn(core_), ElementsAre(kFirstRules));
  // The same files merge once the disk has room, with no new fetch.
  EXPECT_EQ(Signal(), "0");
  EXPECT_TRUE(chain.Judge({"watches"}));
}

TEST_F(ScorvaneUpdateTest, RulesFetchedWhileNoModuleRanAreMergedAtTheNextStartOnly) {
  Fetch("sc12.rules", kSecondRules);
  // The first start merges and records 0. The second finds nothing new and leaves the -1
  // untouched.
  for (const char* result : {"0", "-1"}) {
    Configure(u"UPDATE au_profiles SET lastattemptresult = -1");
    EXPECT_TRUE(Chain().Judge({"pills"}));  // its end waits for the merge
    EXPECT_EQ(Profile(u"currentversion"), "second");
    EXPECT_EQ(Profile(u"lastattemptresult"), result);
  }
  EXPECT_TRUE(Chain().Judge({"loans"}));
}

TEST_F(ScorvaneUpdateTest, AnUpdateMendsAFailedStart) {
  std::filesystem::remove_all(core_);
  const Chain chain;
  EXPECT_FALSE(chain.Judge({"pills"}));
  Fetch("sc12.rules", kSecondRules);
  EXPECT_EQ(Signal(), "0");
  EXPECT_TRUE(chain.Judge({"pills"}));
}

TEST_F(ScorvaneUpdateTest, CopiesOnlyWhatHasChangedAndNeverIntoAFileThatIsOpen) {
  const Chain chain;
  EXPECT_TRUE(chain.Judge({"pills"}));
  sys::File in_use;
  // Stays open across the update. Its size must remain that of the first rules, which shows that
  // the new ones were not written into this file.
  ASSERT_TRUE(in_use.Open(core_ + "/sc12.rules", {}));
  Fetch("sc12.rules", kSecondRules);
  for (const char* name : {"sc5.rules", "scmsf.bin", "scother.bin"}) sys::ReplaceFile(updates_ + "/" + name, name);
  EXPECT_EQ(Signal(), "0");
  EXPECT_THAT(FilesIn(core_), ElementsAre(kSecondRules, "scmsf.bin"));
  EXPECT_EQ(in_use.Size(), strlen(kFirstRules));

  // The content changes but the context file does not, so the module sees the version it already
  // has and keeps the copy that knows loans.
  sys::ReplaceFile(updates_ + "/sc12.rules", "second\n");
  EXPECT_EQ(Signal(), "0");
  EXPECT_TRUE(chain.Judge({"loans"}));
}

TEST_F(ScorvaneUpdateTest, AContextMayEndDuringItsLoadOrAnUpdateAndTheOthersGoOn) {
  const Chain staying;
  Fetch("sc12.rules", kSecondRules);
  for (int round = 0; round < 10; ++round) {
    const Chain leaving(kSourceOutbound);
    // Odd rounds signal just before the context ends, so that it leaves with an update pending;
    // even rounds end it right after its start.
    if (round % 2 == 1) event_->Set();
  }
  Fetch("sc12.rules", "third\nWATCHES 90 text watches\n");
  event_->Set();
  // Waits for the version and not for a result, because an update left over from the rounds above
  // could record its result first.
  for (int i = 0; i < 6000 && Profile(u"currentversion") != "third"; ++i) usleep(10'000);
  EXPECT_TRUE(staying.Judge({"watches"}));
}

}  // namespace
}  // namespace scorvane
