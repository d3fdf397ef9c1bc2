// The module's verdicts, in a real engine.
#include <future>

#include "modules/scorvane/scorvane_testing.h"
#include "modules/scorvane/shared/au_profile.h"

namespace scorvane {
namespace {

using testing::Contains;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;
using ScorvaneTest = ScorvaneScene;

constexpr char kLog[] = "ase_scorvane";

TEST_F(ScorvaneTest, JudgesTheFirstMailByItsFirstBytesAndNamesTheRules) {
  SetRules(
      "7'\"\nPILLS 60 text pills\nBOTH 30 envelope ^helo mx.example.com\\nmail from: ann@.*\\n.*bob.*\\n.*: "
      "eve@localhost$");
  const Chain chain;
  EXPECT_EQ(chain.Judge({"pills"}), "Message was found to be spam: PILLS (60),BOTH (30)");
  EXPECT_FALSE(chain.Judge({"hello"}));
  EXPECT_FALSE(chain.Judge({.text = "pills", .helo_domain = u""}));
  EXPECT_TRUE(chain.Judge({.text = "pills", .address = u""}));
  EXPECT_TRUE(chain.Judge({text::Format("%19900s", "pills")}));
  EXPECT_FALSE(chain.Judge({text::Format("%20000s", "pills")}));
  EXPECT_EQ(Profile(u"currentversion"), "7'\"");
  EXPECT_THAT(NewLines(kLog), Not(Contains(StartsWith("error: "))));
}

TEST_F(ScorvaneTest, ALongReportEndsWithAWholeRule) {
  std::string rules = "1\n";
  for (int i = 1000; i < 1500; ++i) rules += text::Format("RULE_%d 1 text pills\n", i);
  SetRules(rules);
  EXPECT_THAT(Chain().Judge({"pills"}).value_or(""), testing::EndsWith(",RULE_1036 (1)"));
}

TEST_F(ScorvaneTest, TheSwitchCountsFromTheFirstMailAndOptionsFromTheNextLoad) {
  Configure(u"UPDATE edt SET spamscore = 0");
  SetOption("spam_threshold", "101");
  SetOption("Enable_Rules", "no");
  {
    const Chain chain;
    EXPECT_FALSE(chain.Judge({"pills"}));
    Configure(u"UPDATE edt SET spamscore = 1");
    RefreshModules(chain);
    EXPECT_TRUE(chain.Judge({"pills"}));
    SetOption("spam_threshold", "91");
    RefreshModules(chain);
    EXPECT_TRUE(chain.Judge({"pills"}));
  }
  EXPECT_THAT(NewLines(kLog), Contains("error: [SSLoadConf] Failed to set value for [spam_threshold]"));
  EXPECT_FALSE(Chain().Judge({"pills"}));
}

TEST_F(ScorvaneTest, AServersReputationComesBeforeTheScore) {
  SetOption("blocked_ip_list", "198.51.100.0/24");
  SetOption("blocked_domain_list", "example.org");
  SetOption("approved_ip_list", "203.0.113.1");
  const Chain chain;
  EXPECT_EQ(chain.Judge({.text = "pills", .address = u"198.51.100.1"}), "");
  EXPECT_EQ(chain.Judge({.text = "hello", .helo_domain = u"mx.example.org"}), "");
  EXPECT_FALSE(chain.Judge({.text = "hello", .address = u"", .helo_domain = u"mx.example.org"}));
  EXPECT_FALSE(chain.Judge({.text = "pills", .address = u"203.0.113.1"}));
}

TEST_F(ScorvaneTest, FindsRulesInAFolderOfAnyLetters) {
  sys::MakeFolder(folder() + "/правила");
  sys::ReplaceFile(folder() + "/правила/own", "1\nOWN 90 text hello");
  SetOption("custom_rules_list", "правила/own");
  EXPECT_TRUE(Chain().Judge({"hello"}));
}

TEST_F(ScorvaneTest, MailPassesWhenTheRulesDoNotLoad) {
  SetRules("1\nPILLS 90 text (pills");
  EXPECT_FALSE(Chain().Judge({"pills"}));
  EXPECT_THAT(NewLines(kLog), Contains("error: Failed to initialize Scorvane SDK engine. Error 10017"));
}

TEST_F(ScorvaneTest, MailPassesWhenTheOptionsCannotBeRead) {
  Configure(u"DROP TABLE antispam2_spamscore");
  EXPECT_FALSE(Chain().Judge({"pills"}));
  EXPECT_THAT(NewLines(kLog), Contains(HasSubstr("Failed to open recordset")));
}

TEST_F(ScorvaneTest, TheProfileIsNotWrittenWithoutItsLock) {
  const framework::CModuleLogger log("", "", false);
  const framework::OrvelQlDbConfig database(log, Connect("config.mdb"));
  AuProfile profile(database);
  ConfigMutex held;
  ASSERT_TRUE(held.Lock());
  std::async(std::launch::async, [&] { profile.SetCurrentVersion("1"); }).get();
  EXPECT_EQ(Profile(u"currentversion"), "0");
  held.Release();
  profile.SetCurrentVersion("");
  EXPECT_EQ(Profile(u"currentversion"), "n/a");
}

}  // namespace
}  // namespace scorvane
