// Anti-phishing and scoring are switched on in the console, and its buttons fetch data and start the training.
#include <fstream>

#include "common/blocklist/testing/records.h"
#include "outside/scoring/scoring_testing.h"
#include "outside/spamcore/testing/training.h"
#include "outside/taskhost/task.h"
#include "platform/system/named_event.h"
#include "platform/text/convert.h"
#include "tasks/process_now.h"
#include "tasks/testing/training_folders.h"
#include "tests/console_changes.h"
#include "update/engineupdate/engineupdate.h"
#include "update/testing/update_server.h"

namespace suite_testing {
namespace {

using namespace spamcore_testing;
using namespace training_testing;
using namespace ui::user;
using update_testing::UpdateServer;

constexpr char kPhishing[] = "Anti-spam/Filters/Anti-phishing", kScoring[] = "Anti-spam/Filters/Scoring engine";
// kCurrent follows kListUpdated and is 22914. These are the boxes that end a download: a new list,
// nothing newer, a failure.
enum { kNow = 1090, kProgress = 22910, kListUpdated = 22913, kCurrent, kFailed = 22916 };

// The filter is switched on and the keyword added on two pages of one sheet, so a single OK stores
// both. The keyword is typed as MyBank while the mail says mybank, so the row also shows that case
// does not matter.
void CatchKeyword(Scene& scene) {
  ui::Page& general = scene.OpenPage(kPhishing, 1133);
  Click(general.Button(1263));
  ui::Page& page = general.sheet()->Show(1141);
  Click(page.Button(1285));
  scene.host_.ExpectDialog(1144, [](ui::Dialog& dialog) {
    Type(dialog.Edit(1322), u"MyBank");
    Click(dialog.Button(ui::kOk));
  });
  Click(page.Button(1090));
}

// A click turns the box over, so it is made only if the state is not yet the wanted one. The step
// thus gives the same result whatever the default is.
std::function<void(Scene&)> SwitchScoring(bool on) {
  return [on](Scene& scene) {
    ui::ButtonControl& box = scene.OpenPage(kScoring, 1170).Button(1263);
    if (box.checked() != on) Click(box);
  };
}

const Letter kLoanOffer = {.subject = "LOWEST RATES EVER!",
                           .body =
                               "Dear homeowner, refinance now! Bad credit is no problem. Fill out the form for a free "
                               "quote.\r\nTo be removed from our mailings, reply with REMOVE.\r\n"};

const Change kChanges[] = {
    {.name = "APhishingKeywordCatches",
     .change = CatchKeyword,
     .mail = {.from = "mybank@example.com", .body = "http://example.net/mybank/login\r\n"},
     .before = Clean,
     .after = Tagged},
    {.name = "ScoringIsSwitchedOn",
     .prepare = SwitchScoring(false),
     .change = SwitchScoring(true),
     .mail = kLoanOffer,
     .before = Clean,
     .after = Tagged},
    {.name = "ScoringIsSwitchedOff",
     .prepare = SwitchScoring(true),
     .change = SwitchScoring(false),
     .mail = kLoanOffer,
     .before = Tagged,
     .after = Clean},
};
INSTANTIATE_TEST_SUITE_P(Fetching, ConsoleChangeTest, testing::ValuesIn(kChanges), testing::PrintToStringParamName());

class ConsoleButtonsTest : public testing::Test, protected Scene {
 protected:
  // Sends a new mail at each call, so inside Within it tries again until the server's data have
  // changed.
  bool Catches(const std::string& text) const { return IsTagged(Deliver({.body = text + "\r\n"})); }

  // Dialogs and box are announced before the click that brings them up. The dialogs are given in
  // the order in which they come and need no input.
  void Press(ui::Page& page, std::initializer_list<int> dialogs, int box) {
    for (const int dialog : dialogs) host_.ExpectDialog(dialog, [](ui::Dialog&) {});
    host_.ExpectBox(box);
    Click(page.Button(kNow));
  }

  // The task's event exists only once the task is running. The buttons merely signal the task, so
  // a press before that would reach nobody.
  void WaitForTask(const char16_t* event) {
    EXPECT_TRUE(Within([=] { return sys::NamedEvent::Open(event) != nullptr; }));
  }

  // The first pass makes the folders.
  void ExpectSenderBlockedNow(ui::Page& page, Road road, const std::string& maildir) {
    const auto pass = [&] {
      if (road == kImap) host_.ExpectDialog(19284, [](ui::Dialog&) {});  // the test of the login
      host_.ExpectBox(22937);                                            // it has begun
      EXPECT_TRUE(Click(page.Button(kNow)));
      WaitForEndOfPass(road);
    };
    pass();
    // In a Maildir a subfolder is a directory whose name starts with a dot, and further dots part
    // the levels. A file in its "new" directory is an unread mail.
    std::ofstream(maildir + "/.Spam filter." + kBlock + "/new/1") << "From: eve@example.net\nSubject: Buy\n\nNow.\n";
    pass();
    EXPECT_THAT(Stored(u"SELECT * FROM antispam2_blacklist", {u"entry"}), testing::Contains("eve@example.net"));
  }
};

TEST_F(ConsoleButtonsTest, ADownloadedBlockListJudgesMailAndABrokenOneLeavesIt) {
  UpdateServer server;
  update_testing::UseServer(server.port());
  Start();
  ui::Page& general = OpenPage(kPhishing, 1133);
  Click(general.Button(1263));
  // Apply stores the switch but leaves the sheet open for the page with the button.
  ASSERT_TRUE(general.sheet()->Apply());
  ui::Page& page = general.sheet()->Show(1142);
  // Shows that the link is harmless until the list has been fetched.
  EXPECT_FALSE(Catches("http://one.example.net/login"));

  server.PublishFullList(100, blocklist_testing::Record("one.example.net", "/login"));
  Press(page, {kProgress}, kListUpdated);
  EXPECT_TRUE(Within([&] { return Catches("http://one.example.net/login"); }));  // it is loaded beside the mail's way
  // The server still offers number 100, so a second press finds nothing newer.
  Press(page, {kProgress}, kCurrent);

  const auto list = update_testing::FileOf("Data/blocklist.txt");
  server.PublishArchive("phishlist", "no archive");
  // The higher number makes the console fetch the broken archive; at 100 it would call its list
  // current and never look at it.
  server.PublishNumber("200");
  Press(page, {kProgress}, kFailed);
  // The old list must survive both on disk and in the running server.
  EXPECT_EQ(update_testing::FileOf("Data/blocklist.txt"), list);
  EXPECT_TRUE(Catches("http://one.example.net/login"));
}

TEST_F(ConsoleButtonsTest, DownloadedTokensJudgeMailAndBrokenOnesLeaveThem) {
  UpdateServer server;
  update_testing::UseServer(server.port());
  // The scoring engine is kept out of it, so that the Bayesian filter's tokens decide.
  Configure(u"UPDATE edt SET spamscore = 0");
  ui::Page& page = OpenPage("Anti-spam/Filters/Bayesian filter", 10051);
  Configure(u"UPDATE antispam2_spamfilter SET enable = 1");
  // Only good mail is taught here. What is known of spam must come from the downloaded tokens,
  // which is why the spam text still passes below.
  ASSERT_EQ(Teach(Files().good, Texts(GoodText, 100)), S_OK);
  Start();
  EXPECT_FALSE(Catches(SpamText(1000)));

  server.PublishTokens(update_testing::ForeignTokens(Texts(SpamText, 100)));
  Press(page, {kProgress, 231}, 371);
  EXPECT_TRUE(Within([&] { return Catches(SpamText(1000)); }));
  // Without this, tokens that condemn all mail would pass the test too.
  EXPECT_FALSE(Catches(GoodText(1000)));

  const auto tokens = update_testing::FileOf("Data/spam.tok");
  server.PublishTokens("no token file");
  Press(page, {kProgress, 231}, 372);
  EXPECT_EQ(update_testing::FileOf("Data/spam.tok"), tokens);
  EXPECT_TRUE(Catches(SpamText(1000)));
}

TEST_F(ConsoleButtonsTest, RulesThatWereAskedForJudgeMailAndBrokenOnesLeaveThem) {
  const scoring_testing::RuleServer server;
  Configure(u"UPDATE edt SET spamscore = 1");
  Configure(u"REPLACE INTO antispam2_spamscore VALUES ('livefeed', '" + text::FromUtf8(server.livefeed()) + u"')");
  // The tick of the task is set before Start, so that the server's task host begins with it.
  update_testing::Key(taskhost::kTasksKey + std::u16string(u"\\engineupdate")).SetNumber(taskhost::kTickValue, 100);
  Start();
  EXPECT_FALSE(Catches("watches"));
  WaitForTask(engineupdate::kTriggerEvent);
  ui::Page& page = OpenPage(kScoring, 1171);
  // The button only asks the server for an update, so box 626 says nothing about the outcome. That
  // is read from the profile, as the version and the last result joined by a bar. An update still
  // in progress is waited out first, so that the press starts one that sees the new rules.
  const auto fetch = [&](const char* rules, const std::string& state) {
    server.PublishRules("sc12.rules", rules);
    EXPECT_TRUE(Within([] { return !engineupdate::IsUpdateInProgress(); }));
    Press(page, {}, 626);
    EXPECT_TRUE(Within([&] {
      return Stored(u"SELECT * FROM au_profiles WHERE id = 'spamscore'", {u"currentversion", u"lastattemptresult"}) ==
             std::vector{state};
    }));
  };

  fetch("one\nWATCHES 90 text watches\n", "one|0");
  EXPECT_TRUE(Catches("watches"));
  // The open bracket makes the pattern invalid. The version stays "one" while the result becomes
  // 2, and the first rules go on judging mail.
  fetch("two\nCLOCKS 90 text (clocks\n", "one|2");
  EXPECT_TRUE(Catches("watches"));
}

TEST_F(ConsoleButtonsTest, ProcessNowTakesAMailFromThisServersFolders) {
  Start();
  WaitForTask(training::kStoreTaskEvent);
  ui::Page& page = OpenPage("Anti-spam/Anti-spam settings", 1149);
  Click(page.Button(1335));
  ASSERT_TRUE(page.sheet()->Apply());
  // The folder is taken from the page itself, which shows where this server keeps it.
  ExpectSenderBlockedNow(page, kStore, text::ToUtf8(page.Edit(1411).text()));
}

TEST_F(ConsoleButtonsTest, ProcessNowTakesAMailFromAnImapServer) {
  const testing_support::Dovecot server(ServerFor(kImap));
  server.Trust();
  Start();
  EXPECT_TRUE(Within([] { return LeaveImapSettings("127.0.0.1", 9, false); }));
  ui::Page& page = OpenPage("Anti-spam/Anti-spam settings", 1149);
  Click(page.Button(1335));
  Choose(page.Combo(1354), u"IMAP");
  Type(page.Edit(1401), u"127.0.0.1");
  Type(page.Edit(1153), text::Format(u"%d", server.tls_port()));
  Type(page.Edit(1402), u"ann");
  Type(page.Edit(1403), text::FromUtf8(kPassword));
  // The server's task works with the stored settings, so they must be applied before the button is
  // pressed.
  ASSERT_TRUE(page.sheet()->Apply());
  // The test mail is put straight into the IMAP server's shared mailbox on disk, and the pass must
  // fetch it over the network.
  ExpectSenderBlockedNow(page, kImap, server.shared_maildir());
}

}  // namespace
}  // namespace suite_testing
