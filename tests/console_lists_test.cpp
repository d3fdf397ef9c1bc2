// Rows of the table "a setting changes the next mail": the blacklist, the whitelists, new senders and the Bayesian
// filter.
#include "outside/spamcore/testing/training.h"
#include "platform/testing/dns_server.h"
#include "platform/text/convert.h"
#include "tests/console_steps.h"
#include "tests/learnt_letters.h"

namespace suite_testing {
namespace {

using namespace spamcore_testing;
using namespace ui::user;

// Feeds rows to ConsoleChangeTest, each showing that an edit of a list or filter page alters the
// fate of the next mail. A row's prepare step runs before the server starts, its change step while
// the server runs, and the same letter is judged on both sides of the change. The steps mix clicks
// in the console with direct writes to the databases. Most of them leave their sheet open, because
// ConsoleChangeTest itself closes the sheets with Ok.
constexpr char kBlacklist[] = "Anti-spam/Filters/Blacklist", kWhitelists[] = "Anti-spam/Whitelists";
constexpr char kNewSenders[] = "Anti-spam/New senders";

// The button on a page that opens a dialog, and the edit field in that dialog which takes the new
// entry.
struct Asked {
  int button, dialog, edit;
};
constexpr Asked kAddress = {1120, 129, 1182}, kWord = {1120, 4032, 1015}, kNetwork = {1120, 1126, 1381};
constexpr Asked kRecipient = {1090, 10022, 216};

// The answer to the dialog is queued before the click, because the dialog opens during the click.
// The step keeps the bare pointers node and text, so both must outlive it, as literals do.
Step Add(const char* node, int page_id, Asked asked, const char16_t* text) {
  return [=](Scene& scene) {
    scene.host_.ExpectEntry(asked.dialog, asked.edit, text);
    EXPECT_TRUE(Click(scene.OpenPage(node, page_id).Button(asked.button)));
  };
}

// The click on 1052 toggles, so this fits just those pages whose check box starts cleared.
Step SwitchOnAndAdd(int whitelist_page, Asked asked, const char16_t* text) {
  return Both(Tick(kWhitelists, whitelist_page, {1052}), Add(kWhitelists, whitelist_page, asked, text));
}

// Matches the sender of a default Letter, which rows without a from address use. It must stay
// above kChanges, which copies it during initialisation in order of definition.
const Step kBlockSender = Add(kBlacklist, 222, kAddress, u"*@example.com");

void Learn(Scene& scene) {
  auto& names = scene.The<testing_support::DnsServer>();
  // With +all an SPF check of example.com passes from whatever host the letter comes.
  names.Add("example.com", net::DnsType::kTxt, {"v=spf1 +all"});
  scene.Configure(u"UPDATE dns_server SET name = '" + text::FromUtf8(names.address()) + u"'");
  scene.Connect("autoallow.mdb")->Execute(u"INSERT INTO autoallow (entry) VALUES ('ann@example.com')");
}

// The learnt entry, written to autoallow.mdb, is removed on the page where
// AWhitelistedAddressPasses adds one by hand. Typing its beginning selects the row that the button
// then removes.
void RemoveLearnt(Scene& scene) {
  ui::Page& page = scene.OpenPage(kWhitelists, 22300);
  Type(page.Rows(1001), u"ann@");
  scene.host_.ExpectBox(127);
  Click(page.Button(1121));
}

// This sets what happens to a hit, not whether the filter runs: the mail stays clean until 1229 is
// ticked.
void TagNewSenders(Scene& scene) {
  scene.Configure(u"UPDATE actions SET actionsflag = 0x20, tagtext = 'SPAM' WHERE stringid = 'firstsender'");
}

void TeachFilter(Scene& scene) {
  scene.Configure(u"UPDATE edt SET spamscore = 0");  // the scoring engine knows such spam too
  const Files files;
  ASSERT_EQ(Teach(files.spam, TokenTexts(SpamText, 100)), S_OK);
  ASSERT_EQ(Teach(files.good, TokenTexts(GoodText, 100)), S_OK);
  ASSERT_EQ(MakeWeights(), S_OK);
}

// The password and bob's address must match those that OrderRobotToBlock sends.
void AllowRobot(Scene& scene) {
  scene.Connect("userlist.mdb")->Execute(u"INSERT INTO usertable VALUES ('bob', 'bob@localhost')");
  scene.Configure(u"INSERT INTO dirrobot_users VALUES ('bob', 1, 1, 1, 1)");
  scene.Configure(u"UPDATE dirrobot_config SET enable = 1, passwd = 'Xyzzy'");
}

// Waiting for the log line makes sure that the robot has acted before the sheet, still open with
// eve's entry, is closed with Ok. Otherwise the row would not show that saving the sheet keeps the
// robot's entry.
void OrderRobotToBlock(Scene& scene) {
  scene.Send({.from = "bob@localhost",
              .to = "robot@quillon.invalid",
              .body = "PASSWORD: Xyzzy;\r\nADDBLIST: ann@example.com\r\n"});
  scene.WaitFor(": taken as a command");
}

// The row's own letter proves the robot's entry, and eve's letter proves the one typed into the
// sheet.
void TaggedLikeEve(Scene& scene, const Letter& letter) {
  Tagged(scene, letter);
  Tagged(scene, {.from = "eve@example.net"});
}

// Ticks are toggles. Where a setting is on from the start, prepare clicks it off so that change
// can click it on: the first row goes from on to off to on, while the second needs one click to
// switch the blacklist off.
const Change kChanges[] = {
    {.name = "TheBlacklistIsSwitchedOnWithAPattern",
     .prepare = Tick(kBlacklist, 222, {1052}),
     .change = Both(Tick(kBlacklist, 222, {1052}), kBlockSender),
     .before = Clean,
     .after = Tagged},
    {.name = "TheBlacklistIsSwitchedOff",
     .prepare = kBlockSender,
     .change = Tick(kBlacklist, 222, {1052}),
     .before = Tagged,
     .after = Clean},
    {.name = "WhatTheRobotAddsWhileTheSheetIsOpenStays",
     .prepare = AllowRobot,
     .change = Both(Add(kBlacklist, 222, kAddress, u"eve@example.net"), OrderRobotToBlock),
     .before = Clean,
     .after = TaggedLikeEve},
    {.name = "AWhitelistedAddressPasses",
     .prepare = kBlockSender,
     .change = Add(kWhitelists, 22300, kAddress, u"Ann*@example.com"),
     .before = Tagged,
     .after = Clean},
    {.name = "ALearntAddressPasses",
     .prepare = Both(Both(kBlockSender, Learn), Tick(kWhitelists, 22301, {1018})),
     .change = Tick(kWhitelists, 22301, {1018}),
     .before = Tagged,
     .after = Clean},
    {.name = "ARemovedLearntAddressPassesNoMore",
     .prepare = Both(kBlockSender, Learn),
     .change = RemoveLearnt,
     .before = Clean,
     .after = Tagged},
    {.name = "AWordInTheTextPasses",
     .prepare = kBlockSender,
     .change = SwitchOnAndAdd(22302, kWord, u"monday"),
     .before = Tagged,
     .after = Clean},
    {.name = "AWordInTheSubjectPasses",
     .prepare = kBlockSender,
     .change = SwitchOnAndAdd(22303, kWord, u"our meeting"),
     .before = Tagged,
     .after = Clean},
    {.name = "AWhitelistedServerPasses",
     .prepare = kBlockSender,
     .change = SwitchOnAndAdd(22304, kNetwork, u"127.0.1.7"),
     .mail = {.client = "127.0.1.7"},
     .before = Tagged,
     .after = Clean},
    {.name = "NewSendersIsSwitchedOn",
     .prepare = TagNewSenders,
     .change = Tick(kNewSenders, 1127, {1229}),
     .before = Clean,
     .after = Tagged},
    {.name = "StrangersMayWriteToAnException",
     .prepare = Both(TagNewSenders, Tick(kNewSenders, 1127, {1229})),
     .change = Both(Tick(kNewSenders, 1130, {1247}), Add(kNewSenders, 1130, kRecipient, u"bob@example.org")),
     .mail = {.fields = "Cc: bob@example.org\r\n"},
     .before = Tagged,
     .after = Clean},
    {.name = "TheBayesianFilterIsSwitchedOn",
     .prepare = TeachFilter,
     .change = Tick("Anti-spam/Filters/Bayesian filter", 101, {1092}),
     .mail = LetterOf(SpamText, 1000),
     .before = Clean,
     .after = Tagged},
};
INSTANTIATE_TEST_SUITE_P(Lists, ConsoleChangeTest, testing::ValuesIn(kChanges), testing::PrintToStringParamName());

}  // namespace
}  // namespace suite_testing
