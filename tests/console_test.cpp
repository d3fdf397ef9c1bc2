// What is set in the console changes the next mail: how a row of the table is played, and its first rows.
#include "platform/testing/dns_server.h"
#include "platform/text/convert.h"
#include "tests/console_changes.h"

namespace suite_testing {

using namespace ui::user;

// Plays a row of a console table and supplies the checks that the tables share. ConsoleChangeTest
// prepares the settings, starts the server, judges a mail, makes the change in the console and
// judges the mail again. A check is a function of scene and letter, so a row can name one directly
// or build one, as ArrivesWith does.
void Refused(Scene& scene, const Letter& letter) {
  EXPECT_THAT(scene.Send(letter), testing::StartsWith("5"));
}

// The letter must end the delivered mail unaltered. Headers may be added in front, but nothing
// behind.
void Clean(Scene& scene, const Letter& letter) {
  EXPECT_THAT(scene.Deliver(letter), testing::EndsWith("\r\n" + letter.Text()));
}

void Tagged(Scene& scene, const Letter& letter) {
  EXPECT_PRED1(IsTagged, scene.Deliver(letter));
}

Fate ArrivesWith(std::string text) {
  return [text](Scene& scene, const Letter& letter) { EXPECT_THAT(scene.Deliver(letter), testing::HasSubstr(text)); };
}

TEST_P(ConsoleChangeTest, ChangesTheNextMail) {
  const Change& row = GetParam();
  Scene scene;
  // Presses Ok from the newest sheet to the oldest. It ends when none is left, or at the first
  // that refuses to close, and then returns false.
  const auto close_sheets = [&] {
    while (!scene.host_.sheets.empty() && scene.host_.sheets.back()->Ok()) continue;
    return scene.host_.sheets.empty();
  };
  if (row.prepare) row.prepare(scene);
  ASSERT_TRUE(close_sheets());
  scene.Start();
  Service::Set(u"Listen", text::FromUtf8(scene.service().address()));  // also after a restart
  row.before(scene, row.mail);

  row.change(scene);
  ASSERT_TRUE(close_sheets());
  Letter next = row.mail;
  // A new id makes the second mail distinct from the first, which has the same content.
  next.id = Letter::NewId();
  row.after(scene, next);
  EXPECT_THAT(scene.ErrorLines(), testing::IsEmpty());
  scene.Stop();
}

namespace {

void AddDomain(Scene& scene) {
  scene.host_.ExpectDialog(10021, [](ui::Dialog& dialog) {
    Type(dialog.Edit(216), u"example.org");
    Click(dialog.Button(ui::kOk));
  });
  Click(scene.OpenPage("General/General settings", 10036).Button(1120));
}

void RemoveDomain(Scene& scene) {
  ui::Page& page = scene.OpenPage("General/General settings", 10036);
  Type(page.Rows(1056), u"example.org");
  scene.host_.ExpectBox(127);
  Click(page.Button(1121));
}

// The SMTP service, unlike the filters, takes up to a second to notice.
std::function<void(Scene&)> Noticed(void (*change)(Scene&), const char* answer) {
  return [=](Scene& scene) {
    change(scene);
    // The sheet is closed here already, because the poll below would otherwise wait for a setting
    // not yet saved.
    scene.frame().sheet()->Ok();
    // The probe has its own recipient. A timeout is not reported here; the row's after check
    // decides.
    scene.Within([&] { return scene.Send({.to = "probe@example.org"}).starts_with(answer); });
  };
}

// Lists the domain spam.example in the zone links.test. Being a type of its own, it can run in a
// scene beside the plain DnsServer.
struct ListingDnsServer : testing_support::DnsServer {
  ListingDnsServer() { Add("spam.example.links.test", net::DnsType::kA, {"127.0.0.2"}); }
};

template <class Server>
void ChooseDnsServer(Scene& scene) {
  ui::Page& page = scene.OpenPage("Anti-spam/Anti-spam settings", 1134);
  Click(page.Button(1280));
  Type(page.Edit(1281), text::FromUtf8(scene.The<Server>().address()));
}

// The first server knows no names in links.test, so the link is clean until the console names the
// other server.
void AskAboutLinks(Scene& scene) {
  scene.Configure(u"UPDATE edt SET surbl = 1");
  scene.Configure(u"INSERT INTO surbl (entry, enabled) VALUES ('links.test', 1)");
  ChooseDnsServer<testing_support::DnsServer>(scene);
}

const Change kChanges[] = {
    {.name = "ANewDomainIsAccepted",
     .change = Noticed(AddDomain, "250"),
     .mail = {.to = "bob@example.org"},
     .before = Refused,
     .after = Clean},
    {.name = "ARemovedDomainIsRefused",
     .prepare = AddDomain,
     .change = Noticed(RemoveDomain, "550"),
     .mail = {.to = "bob@example.org"},
     .before = Clean,
     .after = Refused},
    {.name = "TheFiltersAskAnotherDnsServer",
     .prepare = AskAboutLinks,
     .change = ChooseDnsServer<ListingDnsServer>,
     .mail = {.body = "See http://spam.example/\r\n"},
     .before = Clean,
     .after = Tagged},
};
INSTANTIATE_TEST_SUITE_P(General, ConsoleChangeTest, testing::ValuesIn(kChanges), testing::PrintToStringParamName());

}  // namespace
}  // namespace suite_testing
