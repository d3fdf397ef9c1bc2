// A day in the life of a server on which everything is switched on.
#include <gmock/gmock.h>

#include "common/blocklist/testing/records.h"
#include "console/testing/console_driver.h"
#include "msgobjects/tnefconv/testing/read_mail.h"
#include "outside/spamcore/testing/training.h"
#include "platform/text/format.h"
#include "tasks/testing/training_folders.h"
#include "tests/learnt_letters.h"
#include "tests/whole_suite.h"

namespace {

using namespace suite_testing;
using testing::AllOf;
using testing::ContainsRegex;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::StartsWith;
using tnefconv_testing::DescribeMail;

// Plays one long day on a server with its filters, update tasks, POP3, robot, quarantine and
// reports in use. The steps run in a fixed order on one installation, and later ones rely on what
// earlier ones left behind. They share counters of mails, which the report and the digests must
// match at the end. A step that adds, drops or repeats a mail must therefore keep the counters in
// line.
class DayTest : public testing::Test, protected WholeSuite {
 protected:
  using WholeSuite::Run;

  template <class Condition>
  static bool Within(Condition condition) {
    return ServedSuite::Within(condition);
  }

  void ExpectClean(const Letter& letter) {
    EXPECT_FALSE(IsTagged(Deliver(letter))) << service().Output();
    ++inbound_;
  }
  void ExpectTagged(const Letter& letter, const std::string& filter) {
    // Just the output logged from here on is searched, since an earlier mail tagged by the same
    // filter would satisfy the check too.
    const size_t known = service().Output().size();
    EXPECT_TRUE(IsTagged(Deliver(letter))) << filter;
    EXPECT_THAT(service().Output().substr(known), HasSubstr("tagged by " + filter));
    ++inbound_, ++spam_;
  }
  void ExpectQuarantined(const Letter& letter) {
    EXPECT_THAT(Send(letter), StartsWith("250"));
    // Waits for the nth such line in the whole output, so quarantined_ must count each mail that
    // the blacklist has quarantined so far.
    WaitFor("quarantined by Blacklist", ++quarantined_);
    ++inbound_, ++spam_;
  }
  // For what a filter learns in the background.
  void ExpectTaggedSoon(const std::function<Letter()>& make) {
    EXPECT_TRUE(Within([&] {
      const bool is_tagged = IsTagged(Deliver(make()));
      // Each attempt is a real mail and counts: if the third is the first to be tagged, inbound_
      // grows by 3 and spam_ by 1.
      ++inbound_, spam_ += is_tagged;
      return is_tagged;
    })) << make().body;
  }

  void TheFirstUpdatesArrive() {
    EXPECT_THAT(Receive("root@localhost"), HasSubstr("\nSubject: The spam tokens have been updated\r\n"));
    // The notice to root is counted as well; bob's digest later has one mail less for this reason.
    ++inbound_;
    ExpectTaggedSoon([] { return Inbound({.body = "http://bank.example.net/login\r\n"}); });
    ExpectTaggedSoon([] { return Inbound({.body = "Replica watches\r\n"}); });
  }

  void MailComesBySmtp() {
    ExpectClean(Inbound({}));
    ExpectClean(Inbound(LetterOf(spamcore_testing::GoodText, 1000)));
    for (const auto& [filter, letter] : SpamOfEachFilter()) ExpectTagged(letter, filter);
    ExpectClean(Inbound({.from = "friend@example.net"}));
    ExpectClean(Inbound({.from = "eve@example.net"}, "203.0.113.7"));
    ExpectClean(Inbound({.from = "eve@example.net", .subject = "Project Bluebird"}));
    EXPECT_THAT(Send({.to = "nobody@localhost", .client = kStranger}), StartsWith("550"));
    ++refused_;  // the next one is only delayed, and counts nowhere
    EXPECT_THAT(Send({.from = "dee@example.org", .client = kStranger}), StartsWith("451"));
  }

  void MailComesByPop3() {
    for (const char* subject : {"Lunch", "Our casino"}) {
      provider.Put("bob", Inbound({.subject = subject}).Text());
      Run({"quillon-pop3", "now"});
      EXPECT_EQ(IsTagged(Receive("bob@localhost")), subject != std::string("Lunch")) << subject;
      // The mailbox at the provider must be empty before the next round, or the first mail could
      // be fetched again.
      EXPECT_TRUE(Within([&] { return provider.IsEmpty("bob"); }));
    }
    inbound_ += 2, ++spam_;
  }

  // Must be the first step that quarantines a mail, since it expects and releases number 1. The
  // release adds nothing to the counters.
  void AMailIsQuarantinedAndReleased() {
    ExpectQuarantined(Blacklisted());
    EXPECT_THAT(Run({"quillon-quarantine"}), ContainsRegex("\n1\t[^\t]+\teve@example.net\tbob@localhost\t"));
    Run({"quillon-quarantine", "release", "1"});
    EXPECT_THAT(Receive("bob@localhost"), HasSubstr("From: eve@example.net\r\n"));
  }

  void AMailLeavesAndItsAnswerIsWelcome() {
    const Letter letter = {
        .from = "bob@localhost", .to = "sales@example.net", .fields = "User-Agent: Mozilla Thunderbird\r\n"};
    EXPECT_THAT(Send(letter), StartsWith("250"));
    // Fatal, because the next line reads the first mail without checking that there is one.
    ASSERT_TRUE(Within([&] { return !next_hop.mails().empty(); })) << service().Output();
    EXPECT_THAT(next_hop.mails()[0].text, AllOf(HasSubstr(kDisclaimer), Not(HasSubstr("[SPAM]"))));
    ++outbound_;
    ExpectClean(Inbound({.from = "sales@example.net"}));
  }

  void AUserTrains() {
    // Takes the counts of learnt mails before any training; after is built at the end for
    // comparison. One spam mail comes through the folder and one good mail through the robot, so
    // each count grows by 1. The mail in the block folder changes neither.
    const training_testing::Learnt before;
    ExpectClean(Inbound({.from = "one@example.org"}));
    PutIntoTrainingFolder(training_testing::kBlock, {.from = "one@example.org"});
    PutIntoTrainingFolder(training_testing::kSpam, LetterOf(spamcore_testing::SpamText, 1001));
    training_testing::RunPass(training_testing::kStore);
    ExpectQuarantined(Inbound({.from = "one@example.org"}));

    size_t taken = 0;
    for (const std::string& command :
         {std::string("ADDBLIST: two@example.org"), "ADDASGOODMAIL\r\n" + spamcore_testing::GoodText(1001)}) {
      // Robot commands are left out of inbound_, because the totals do not include them.
      EXPECT_THAT(Send(RobotCommand(command)), StartsWith("250"));
      WaitFor(": taken as a command", ++taken);
    }
    ExpectQuarantined(Inbound({.from = "two@example.org"}));
    const training_testing::Learnt after;
    EXPECT_EQ(after.spam, before.spam + 1);
    EXPECT_EQ(after.good, before.good + 1);
  }

  void AnUpdateArrives() {
    const auto letter = [] { return Inbound({.body = "http://shop.example.net/pay\r\n"}); };
    // Proves that the link is unknown before the revision is published, so that the later tag is
    // due to the update.
    ExpectClean(letter());
    updates.PublishRevision(101, blocklist_testing::Record("shop.example.net", "/pay"));
    ExpectTaggedSoon(letter);
  }

  void ASettingChangesInTheConsole() {
    using namespace ui::user;
    // The same body is clean before the word is added and tagged right after Ok, without a restart
    // of the service.
    ExpectClean(Inbound({.body = "Our lottery\r\n"}));
    console::ConsoleDriver console;
    console.host_.ExpectDialog(4032, [](ui::Dialog& dialog) {
      Type(dialog.Edit(1015), u"lottery");
      Click(dialog.Button(ui::kOk));
    });
    ui::Page& page = console.OpenPage("Anti-spam/Filters/Keyword checking", 218);
    Click(page.Button(1120));
    EXPECT_TRUE(page.sheet()->Ok());
    ExpectTagged(Inbound({.body = "Our lottery\r\n"}), "Keyword Checking");
  }

  void AReportHasTheNumbers() {
    // A refused recipient counts as processed and as spam. With 20 inbound, 1 outbound, 1 refused
    // and 8 spam mails the report says 22 and 9.
    const std::string totals =
        text::Format("Processed: %d\nSpam: %d\n", inbound_ + outbound_ + refused_, spam_ + refused_);
    // The numbers reach the report with a delay, so it is asked up to 300 times, 0.2 seconds
    // apart, about a minute in all. The check below then shows the difference if they never match.
    for (int i = 0; i < 300 && Run({"quillon-report", "totals"}) != totals; ++i) usleep(200'000);
    EXPECT_EQ(Run({"quillon-report", "totals"}), totals);
    const std::string file = folder() + "/rules.csv";
    Run({"quillon-report", "rules", "--csv", "--out", file});
    // The blacklist's 3 are the mails that went through ExpectQuarantined.
    EXPECT_THAT(
        sys::ReadWholeFile(file).value_or(""),
        AllOf(HasSubstr("\nBlacklist,The sender is on the blacklist,3\r"),
              HasSubstr("\nKeywords,A keyword in the plain text,1\r"), ContainsRegex("\nGreylisting,[^,]+,1\r")));
  }

  // The attendant's clock is the real one, so the records and the moment of switching on move into the past.
  void TheDigestsHaveThemTheNextMorning() {
    // The records are moved while the service is stopped, and the digests are switched on just
    // before it starts again.
    Stop();
    for (const char16_t* table : {u"log_as", u"log_in"})
      Connect("Data/reports.mdb")->Execute(text::Format(u"UPDATE %s SET [date] = [date] - 2", table));
    for (const char16_t* key : {u"Digests\\Administrator", u"Digests\\Users"})
      Key(key).SetText(u"Since", u"2020-01-01");
    Configure(u"UPDATE digest SET admin_enabled = 1, recips_enabled = 1, admin_format = 2, recips_format = 2");
    Start();
    WaitForServices();
    const auto has_totals = [](int processed, int spam) {
      return ContainsRegex(text::Format("Processed +%d\r\n +Spam +%d\r\n", processed, spam));
    };
    // Digests count inbound mail alone, so outbound_ is left out here too.
    EXPECT_THAT(DescribeMail(Receive("root@localhost")), has_totals(inbound_, spam_));
    // One mail was for root.
    EXPECT_THAT(DescribeMail(Receive("bob@localhost")),
                AllOf(has_totals(inbound_ - 1, spam_), HasSubstr("two@example.org")));
  }

  // Mails that were taken in, including those tagged or quarantined.
  int inbound_ = 0;
  int spam_ = 0;     // of them
  int refused_ = 0;  // for a recipient whom nobody knows; digests leave them out
  int outbound_ = 0;
  size_t quarantined_ = 0;
};

TEST_F(DayTest, EverythingWorksTogetherAndNoLogHoldsAnError) {
  LogAll();
  Start();
  WaitForServices();
  TheFirstUpdatesArrive();
  MailComesBySmtp();
  MailComesByPop3();
  AMailIsQuarantinedAndReleased();
  AMailLeavesAndItsAnswerIsWelcome();
  AUserTrains();
  AnUpdateArrives();
  ASettingChangesInTheConsole();
  AReportHasTheNumbers();
  EXPECT_THAT(service().Output(), Not(ContainsRegex("unscanned|started again")));
  // Checked before the first stop, while no error at all is acceptable; after it, the update tasks
  // may have logged some.
  EXPECT_THAT(LoggedErrors(), IsEmpty());
  TheDigestsHaveThemTheNextMorning();
  Stop();
  // The update tasks check every few seconds here, and a check that a stop cuts short counts as failed.
  EXPECT_THAT(LoggedErrors(),
              testing::Each(ContainsRegex("^(patchcheck|spamupdate|vozizozar2|updfetch|AuScorvane|scoring)\\.")));
}

}  // namespace
