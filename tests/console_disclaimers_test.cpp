// A disclaimer that is made, narrowed, switched off or removed in the console, as the next hop sees it.
#include "console/content/content_testing.h"
#include "platform/testing/mail_server.h"
#include "tests/console_changes.h"

namespace suite_testing {
namespace {

using namespace ui::user;
using testing::HasSubstr;
using testing_support::MailServer;

// The path holds the name under which a new disclaimer appears, so the steps below work on the one
// that Write has made.
constexpr char kDisclaimer[] = "Mail management/Disclaimers/New disclaimer";

// The sender's display name, Ann, is what [SenderName] must turn into. The mail has a plain and an
// HTML part, as each gets its own text, and its recipient is outside, so that it goes on to the
// next hop.
const Letter kLetter = {.from = "Ann <ann@localhost>",
                        .to = "eve@example.com",
                        .fields = "MIME-Version: 1.0\r\nContent-Type: multipart/alternative; boundary=b\r\n",
                        .body =
                            "--b\r\nContent-Type: text/plain; charset=us-ascii\r\n\r\nHello\r\n"
                            "--b\r\nContent-Type: text/html; charset=us-ascii\r\n\r\n<body>Hello</body>\r\n--b--\r\n",
                        .sender = "ann@localhost"};

// The number of mails that have come so far is the index of the next: after one mail it is 1, and
// the wait ends when there are two. This keeps a second mail in the same scene from being mistaken
// for the first.
std::string AtTheNextHop(Scene& scene, const Letter& letter) {
  const MailServer& next_hop = scene.The<MailServer>();
  const size_t index = next_hop.mails().size();
  EXPECT_THAT(scene.Send(letter), testing::StartsWith("250"));
  EXPECT_TRUE(scene.Within([&] { return next_hop.mails().size() > index; }));
  return next_hop.mails().at(index).text;
}

// Header fields may be added on the way, but the body must end the mail byte for byte, so a stamp
// in either part would show.
void Unstamped(Scene& scene, const Letter& letter) {
  EXPECT_THAT(AtTheNextHop(scene, letter), testing::EndsWith(letter.body));
}

// In the plain part the disclaimer follows after an empty line; in the HTML part it must stand
// inside the body element, straight after Hello.
void Stamped(Scene& scene, const Letter& letter) {
  EXPECT_THAT(AtTheNextHop(scene, letter),
              testing::AllOf(HasSubstr("Hello\r\n\r\nSent by Ann\r\n"), HasSubstr("<body>Hello<i>Sent by Ann</i>")));
}

// Joe shares Eve's domain, so the second mail shows that just her address is excluded and that the
// disclaimer still works.
void StampedOnlyForOthers(Scene& scene, const Letter& letter) {
  Unstamped(scene, letter);
  Letter other = letter;
  other.to = "joe@example.com";
  Stamped(scene, other);
}

// Ann and Bob are added here because WriteForAnn and ExcludeAnn pick her from the users.
void SetUpServer(Scene& scene) {
  Service::Set(u"NextHop", u"smtp://" + text::FromUtf8(scene.The<MailServer>().address()));
  console::AddAnnAndBob(scene.folder());
}

// The caller's function answers the first dialog, which settles whom the disclaimer is for. The
// HTML text is entered through a dialog and so announced before the click; the plain text is typed
// on a page of the same sheet, which is left open.
void Write(Scene& scene, std::function<void(ui::Dialog&)> choose) {
  ui::Sheet& sheet = *console::NewItem(scene, "Mail management/Disclaimers", 1036, std::move(choose));
  scene.host_.ExpectEntry(23800, 216, u"<i>Sent by [SenderName]</i>");
  Click(sheet.Show(1235).Button(1120));
  Type(sheet.Show(1238).Edit(216), u"Sent by [SenderName]");
}

void WriteForTheDomain(Scene& scene) {
  Write(scene, [](ui::Dialog& dialog) { Click(dialog.Button(ui::kOk)); });
}

// The choice of 1003 makes the console ask for a user, so the pick has to be announced before OK.
void WriteForAnn(Scene& scene) {
  Write(scene, [&](ui::Dialog& dialog) {
    Click(dialog.Button(1003));
    console::ExpectPick(scene.host_, u"ann");
    Click(dialog.Button(ui::kOk));
  });
}

void SetUpDisclaimer(Scene& scene) {
  SetUpServer(scene);
  WriteForTheDomain(scene);
}

// Shuts out a recipient, by address; ExcludeAnn does the same for a sender, by picking a user on
// the same page.
void ExcludeEve(Scene& scene) {
  scene.host_.ExpectEntry(10022, 216, u"eve@example.com");
  Click(scene.OpenPage(kDisclaimer, 1262).Button(1120));
}

void ExcludeAnn(Scene& scene) {
  console::ExpectPick(scene.host_, u"ann");
  Click(scene.OpenPage(kDisclaimer, 1262).Button(1122));
}

// The command goes to the selected node. The disclaimer stays in the list, unlike in Remove.
void SwitchOff(Scene& scene) {
  scene.Select(kDisclaimer);
  scene.frame().DoCommand(1);
}

// The box has to be expected before the verb, which asks at once.
void Remove(Scene& scene) {
  scene.Select(kDisclaimer);
  scene.host_.ExpectBox(687);
  scene.frame().Do(MMC_VERB_DELETE);
}

// Rows that take a disclaimer away first expect it on the mail; otherwise one that never worked
// would pass as removed.
const Change kChanges[] = {
    {"ANewOneIsAddedToTextAndHtml", SetUpServer, WriteForTheDomain, kLetter, Unstamped, Stamped},
    {"APickedUserGetsHisOwn", SetUpServer, WriteForAnn, kLetter, Unstamped, Stamped},
    {"AnExcludedRecipientGetsNone", SetUpDisclaimer, ExcludeEve, kLetter, Stamped, StampedOnlyForOthers},
    {"AnExcludedUserSendsNone", SetUpDisclaimer, ExcludeAnn, kLetter, Stamped, Unstamped},
    {"OneThatIsSwitchedOffIsNotAdded", SetUpDisclaimer, SwitchOff, kLetter, Stamped, Unstamped},
    {"ARemovedOneIsNotAdded", SetUpDisclaimer, Remove, kLetter, Stamped, Unstamped},
};
INSTANTIATE_TEST_SUITE_P(Disclaimers, ConsoleChangeTest, testing::ValuesIn(kChanges),
                         testing::PrintToStringParamName());

}  // namespace
}  // namespace suite_testing
