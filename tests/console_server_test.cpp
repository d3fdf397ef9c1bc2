// The users, the perimeter servers, the robot and the bindings, as set in the console, change the next mail.
#include "console/content/content_testing.h"
#include "platform/system/product_key.h"
#include "platform/testing/dns_server.h"
#include "sinks/sinks.h"
#include "tests/console_changes.h"

namespace suite_testing {
namespace {

using namespace ui::user;

// Changes users, perimeter servers, robot rights and event bindings through console pages, and
// gives ConsoleChangeTest rows that judge a mail before and after. AddUser closes its sheet
// itself, so it can be called several times in a step. The other steps leave their sheet to
// ConsoleChangeTest, which closes it with Ok before the second mail.
void AddUser(Scene& scene, const char16_t* address) {
  ui::Page& page = scene.OpenPage("General/General settings", 10040);
  scene.host_.ExpectEntry(10022, 216, address);
  Click(page.Button(1120));
  page.sheet()->Ok();
}

// With the recipient check on and just ann listed, mail to others is refused.
void KnowOnlyAnn(Scene& scene) {
  AddUser(scene, u"ann@localhost");
  scene.Configure(u"UPDATE recipcheck SET enabled = 1");
}

// For two minutes the server remembers whom it has refused.
void RefusedForAnother(Scene& scene, const Letter&) {
  // The row's own recipient is not tried here, since a remembered refusal would also hit the mail
  // after the change.
  Refused(scene, {.to = "nobody@localhost"});
}

void ListTheOuterServer(Scene& scene) {
  auto& names = scene.The<testing_support::DnsServer>();
  names.Add("1.2.0.192.servers.test", net::DnsType::kA, {"127.0.0.2"});
  scene.Configure(u"UPDATE dns_server SET use_default = 0, name = '" + text::FromUtf8(names.address()) + u"'");
  scene.Configure(u"UPDATE antispam2 SET checkopenrelay = 1");
  scene.Configure(u"INSERT INTO antispam2_openrelay (entry, enabled) VALUES ('servers.test', 1)");
}

void AddPerimeterServer(Scene& scene) {
  ui::Page& page = scene.OpenPage("Anti-spam/Anti-spam settings", 1118);
  Click(page.Button(1053));
  scene.host_.ExpectDialog(19286, [](ui::Dialog& dialog) {
    Type(dialog.Edit(1013), u"127.0.0.1");
    Click(dialog.Button(ui::kOk));
  });
  Click(page.Button(1195));
}

// Both users exist, but ann alone is picked for the robot, so bob's order must fail for want of
// permission, not of an account.
void LetAnnCommand(Scene& scene) {
  for (const char16_t* address : {u"ann@localhost", u"bob@localhost"}) AddUser(scene, address);
  ui::Page& page = scene.OpenPage("Anti-spam/Anti-spam settings", 10047);
  Click(page.Button(1092));
  Type(page.Edit(1006), u"Xyzzy");
  console::ExpectPick(scene.host_, u"ann");
  Click(page.Button(1120));
}

// The obeyed case must come last: it puts the sender on the blacklist, after which the letters of
// the other cases would be tagged too.
void OnlyAnnIsObeyed(Scene& scene, const Letter& letter) {
  const struct {
    const char *from, *password;
    bool is_obeyed;
  } cases[] = {{"bob@localhost", "Xyzzy", false}, {"ann@localhost", "xyzzy", false}, {"ann@localhost", "Xyzzy", true}};
  for (size_t taken = 0; const auto& c : cases) {
    scene.Send({.from = c.from,
                .to = "robot@quillon.invalid",
                .body = text::Format("PASSWORD: %s; ADDBLIST: %s\r\n", c.password, letter.from)});
    // The line is logged for disobeyed commands as well, so it tells when to look, and the next
    // mail tells whether the robot obeyed.
    scene.WaitFor(": taken as a command", ++taken);
    EXPECT_EQ(IsTagged(scene.Deliver({.from = letter.from})), c.is_obeyed) << c.from << ", " << c.password;
  }
}

// Eve is blacklisted, yet her mail stays clean while the bindings are gone, because the sinks are
// not called.
void BlockEveAndUnbind(Scene& scene) {
  scene.Configure(u"INSERT INTO antispam2_blacklist (entry, type) VALUES ('eve@example.net', 1)");
  sys::DeleteRegTree(sys::RegRoot::kLocalMachine, sys::ProductKey() + kEventBindings);
}

void BindAndRestart(Scene& scene) {
  ClickTick(scene.OpenPage("General/General settings", 10042).Rows(1070), 0);
  // The boxes come when the sheet is closed with Ok, not at the click, so they may be queued after
  // it.
  scene.host_.ExpectBox(317, ui::kYes);
  scene.host_.ExpectBox(20201);
}

const Change kChanges[] = {
    {.name = "ANewUserIsNotRefused",
     .prepare = KnowOnlyAnn,
     .change = [](Scene& scene) { AddUser(scene, u"bob@localhost"); },
     .before = RefusedForAnother,
     .after = Clean},
    {.name = "TheAddressBeforeAPerimeterServerIsJudged",
     .prepare = ListTheOuterServer,
     .change = AddPerimeterServer,
     .mail = {.fields = "Received: from mx.example.com ([192.0.2.1]) by gate.localhost\r\n"},
     .before = Clean,
     .after = Tagged},
    {.name = "TheRobotObeysAListedUserWithThePassword",
     .change = LetAnnCommand,
     .mail = {.from = "eve@example.net"},
     .before = Clean,
     .after = OnlyAnnIsObeyed},
    {.name = "MailIsScannedAgainOnceTheSinksAreBound",
     .prepare = BlockEveAndUnbind,
     .change = BindAndRestart,
     .mail = {.from = "eve@example.net"},
     .before = Clean,
     .after = Tagged},
};
INSTANTIATE_TEST_SUITE_P(Server, ConsoleChangeTest, testing::ValuesIn(kChanges), testing::PrintToStringParamName());

}  // namespace
}  // namespace suite_testing
