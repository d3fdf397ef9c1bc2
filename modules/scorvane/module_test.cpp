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

// PILLS and BOTH add up to 90, which is spam, while 60 or 30 alone is not. BOTH needs the
// envelope, and that is not built without a HELO domain, so the third mail stays at 60. A missing
// address does not matter to the envelope. The quotes in the version show that it reaches the
// profile unchanged.
TEST_F(ScorvaneTest, JudgesTheFirstMailAndNamesTheRules) {
  SetRules(
      "7'\"\nPILLS 60 text pills\nBOTH 30 envelope ^helo mx.example.com\\nmail from: ann@.*\\n.*bob.*\\n.*: "
      "eve@localhost$");
  const Chain chain;
  EXPECT_EQ(chain.Judge({"pills"}), "Message was found to be spam: PILLS (60),BOTH (30)");
  EXPECT_FALSE(chain.Judge({"hello"}));
  EXPECT_FALSE(chain.Judge({.text = "pills", .helo_domain = u""}));
  EXPECT_TRUE(chain.Judge({.text = "pills", .address = u""}));
  // Pads the word to 99,999 characters, far behind the 20,000 bytes that are read, so it has to be
  // found through the parsed mail.
  EXPECT_TRUE(chain.Judge({text::Format("%99999s", "pills")}));
  EXPECT_EQ(Profile(u"currentversion"), "7'\"");
  EXPECT_THAT(NewLines(kLog), Not(Contains(StartsWith("error: "))));
}

// Subject and text weigh 40 and 60, and neither is enough alone, so a spam verdict shows that both
// were found. KIND takes 100 off again, which shows that a late References field is seen too.
TEST_F(ScorvaneTest, FindsTheTextBehindWhateverStandsBeforeIt) {
  SetRules("1\nCHEAP 40 subject cheap\nPILLS 60 text pills\nKIND -100 header ^references: <friend@");
  std::string fields, lines;
  // Each filler is longer than the 20,000 bytes read from the stream: 500 lines of 46 bytes make
  // 23,000, and the fields make 27,390.
  for (int i = 0; i < 500; ++i) {
    fields += text::Format("X-Field-%d: %40s\r\n", i, "a");
    lines += "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJ\r\n";
  }
  const std::string mixed = "Subject: cheap\r\nContent-Type: multipart/mixed; boundary=b\r\n";
  const std::string picture = "--b\r\nContent-Type: image/png\r\nContent-Transfer-Encoding: base64\r\n\r\n" + lines;
  // The first five characters are the boundary line. One case cuts them off with substr(5) to put
  // its own fields into the header of the part.
  const std::string text = "--b\r\n\r\npills\r\n--b--\r\n";
  const std::pair<Sent, bool> kCases[] = {
      {{.text = "pills", .header = "Subject: cheap\r\n" + fields}, true},
      {{.text = "pills", .header = fields + "Subject: cheap\r\n"}, true},
      {{.text = "cGlsbHM=", .header = fields + "Subject: cheap\r\nContent-Transfer-Encoding: base64\r\n"}, true},
      {{.text = "pills", .header = fields + "Subject: cheap\r\nReferences: <friend@example.com>\r\n"}, false},
      {{.text = picture + text, .header = mixed}, true},
      {{.text = lines + text, .header = mixed}, true},  // before the first part, where no program shows it
      {{.text = "--b\r\nX-Pad: 1\r\n" + fields + text.substr(5), .header = mixed}, true},
      {{.text = "--b\r\nContent-Disposition: attachment; filename=a.txt\r\n\r\n" + lines + text, .header = mixed},
       true},
      {{.text = "--b\r\n\r\n" + lines + "--b\r\nContent-Type: text/html\r\n\r\n<p>pills\r\n--b--\r\n",
        .header = "Subject: cheap\r\nContent-Type: multipart/alternative; boundary=b\r\n"},
       true},
      {{.text = "--b\r\n\r\n" + lines + text, .header = mixed}, true},
  };
  const Chain chain;
  for (const auto& [sent, is_spam] : kCases) {
    EXPECT_EQ(chain.Judge(sent).has_value(), is_spam) << sent.header.substr(0, 99) << sent.text.substr(0, 99);
  }
}

// A line such as "RULE_1000 (1)" takes 14 characters with its break. The 37th, RULE_1036, starts
// at 504 and so before the limit of 512; it is kept whole and nothing follows it. The 500 rules
// together weigh 500, which is enough for a report.
TEST_F(ScorvaneTest, ALongReportEndsWithAWholeRule) {
  std::string rules = "1\n";
  for (int i = 1000; i < 1500; ++i) rules += text::Format("RULE_%d 1 text pills\n", i);
  SetRules(rules);
  EXPECT_THAT(Chain().Judge({"pills"}).value_or(""), testing::EndsWith(",RULE_1036 (1)"));
}

TEST_F(ScorvaneTest, TheSwitchCountsFromTheFirstMailAndOptionsFromTheNextLoad) {
  Configure(u"UPDATE edt SET spamscore = 0");
  // The engine refuses 101, as the log line expected below shows, and the default threshold stays.
  SetOption("spam_threshold", "101");
  SetOption("Enable_Rules", "no");
  {
    const Chain chain;
    EXPECT_FALSE(chain.Judge({"pills"}));
    Configure(u"UPDATE edt SET spamscore = 1");
    RefreshModules(chain);
    EXPECT_TRUE(chain.Judge({"pills"}));
    // PILLS weighs 90, so a threshold of 91 would let the mail pass. The running chain does not
    // take it over on a refresh; the new chain at the end loads it with its engine.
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
  // An empty report, unlike none at all, means spam by reputation: the mail was not scored, so
  // there are no rules to name.
  EXPECT_EQ(chain.Judge({.text = "pills", .address = u"198.51.100.1"}), "");
  EXPECT_EQ(chain.Judge({.text = "hello", .helo_domain = u"mx.example.org"}), "");
  // Without an address neither reputation check runs, so the blocked domain goes unnoticed and the
  // harmless text passes.
  EXPECT_FALSE(chain.Judge({.text = "hello", .address = u"", .helo_domain = u"mx.example.org"}));
  // The reputation step can only condemn, so this mail is scored as well. It passes because the
  // engine is also told the address when it scores.
  EXPECT_FALSE(chain.Judge({.text = "pills", .address = u"203.0.113.1"}));
}

// Only OWN matches "hello", so the verdict shows that the file was found under its Cyrillic path.
TEST_F(ScorvaneTest, FindsRulesInAFolderOfAnyLetters) {
  sys::MakeFolder(folder() + "/правила");
  sys::ReplaceFile(folder() + "/правила/own", "1\nOWN 90 text hello");
  SetOption("custom_rules_list", "правила/own");
  EXPECT_TRUE(Chain().Judge({"hello"}));
}

// The open parenthesis makes the pattern invalid, so there is no engine and the mail goes through
// unjudged.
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
  // Another thread tries to write while this one holds the lock, and get() waits until it has
  // given up. The column must still have its first value.
  std::async(std::launch::async, [&] { profile.SetCurrentVersion("1"); }).get();
  EXPECT_EQ(Profile(u"currentversion"), "0");
  held.Release();
  profile.SetCurrentVersion("");
  EXPECT_EQ(Profile(u"currentversion"), "n/a");
}

}  // namespace
}  // namespace scorvane
