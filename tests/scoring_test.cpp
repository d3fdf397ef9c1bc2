// Scoring in a new installation, set up as docs/scoring.md tells.
#include <gmock/gmock.h>

#include "tests/served_suite.h"

namespace suite_testing {
namespace {

using testing::HasSubstr;

// Each call makes a new letter with an id of its own. The last sentence of the body is what the
// test below expects as REPLY_REMOVE (25).
Letter TypicalSpam() {
  return {.subject = "LOWEST RATES EVER!",
          .body =
              "Dear homeowner, refinance now! Bad credit is no problem. Fill out the form for a free quote.\r\n"
              "To be removed from our mailings, reply with REMOVE.\r\n"};
}

TEST(ServedScoring, TagsSpamOnlyWhileItIsSwitchedOn) {
  ServedSuite suite;
  suite.Start();
  EXPECT_TRUE(IsTagged(suite.Deliver(TypicalSpam())));
  // A change in config.mdb counts only after the Refresh that follows. The first delivery had no
  // such change before it, so scoring is on in a new installation.
  suite.Configure(u"UPDATE edt SET spamscore = 0");
  suite.Refresh();
  EXPECT_FALSE(IsTagged(suite.Deliver(TypicalSpam())));
  suite.Configure(u"UPDATE edt SET spamscore = 1");
  suite.Refresh();
  EXPECT_TRUE(IsTagged(suite.Deliver(TypicalSpam())));
  EXPECT_FALSE(IsTagged(suite.Deliver({})));
  suite.WaitFor("Scoring Engine (Message was found to be spam: REPLY_REMOVE (25),");
  suite.Stop();
  EXPECT_THAT(suite.Scan(TypicalSpam()), HasSubstr("REPLY_REMOVE (25),"));
}

TEST(ServedScoring, AnOwnRuleAndABlockedAddressCountFromTheFirstMail) {
  ServedSuite suite;
  sys::ReplaceFile(suite.folder() + "/spamscore/own.rules", "own-1\nWATCHES 90 text \\bcheap (watches|clocks)\\b\n");
  suite.Configure(u"REPLACE INTO antispam2_spamscore VALUES ('custom_rules_list', 'spamscore/own.rules')");
  suite.Configure(u"REPLACE INTO antispam2_spamscore VALUES ('blocked_ip_list', '192.0.2.7, 127.0.0.2')");
  suite.Start();
  EXPECT_TRUE(IsTagged(suite.Deliver({.body = "Cheap\r\nclocks\r\n"})));
  EXPECT_TRUE(IsTagged(suite.Deliver({.client = "127.0.0.2"})));
  EXPECT_FALSE(IsTagged(suite.Deliver({.client = "127.0.0.3"})));
}

}  // namespace
}  // namespace suite_testing
