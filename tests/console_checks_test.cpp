// Rows of the console's table: greylisting, the block lists, SPF and the recipient check, with their exceptions.
#include "console/filters/checks_testing.h"
#include "platform/testing/directory_server.h"
#include "platform/testing/dns_server.h"
#include "platform/text/convert.h"
#include "tests/console_changes.h"

namespace suite_testing {
namespace {

using namespace ui::user;
using console::EnterThrough;
using net::DnsType;
using testing_support::DirectoryServer;
using Step = std::function<void(Scene&)>;

// The filter's name completes the node's path: "Greylisting" with 1254 opens that page of
// "Anti-spam/Filters/Greylisting".
ui::Page& Open(Scene& scene, const std::string& filter, int page) {
  return scene.OpenPage("Anti-spam/Filters/" + filter, page);
}

// Joins two steps that use different sheets. The first one's sheet is closed with OK in between,
// since the table itself closes only what is open at the end. If that OK fails, the assertion
// leaves the lambda and the second step is not run. Both steps are captured by copy, so the result
// may outlive the arguments.
Step Both(Step first, Step second) {
  return [=](Scene& scene) {
    first(scene);
    ASSERT_TRUE(scene.frame().sheet()->Ok());
    second(scene);
  };
}

// 451 is a temporary refusal, after which a sending server is to try again. Only the reply is
// checked here, and the mail is sent once.
void Delayed(Scene& scene, const Letter& letter) {
  EXPECT_THAT(scene.Send(letter), testing::StartsWith("451"));
}

void Greylist(Scene& scene) {
  Click(Open(scene, "Greylisting", 1254).Button(1502));
}

// Passed on to the entry dialog as the side to choose. In the rows, kFromIt goes with senders'
// addresses and kToIt with bob@localhost, a recipient.
constexpr int kToIt = 1507, kFromIt = 1508;
// The lambda keeps the pointer, not the text, so the address must live as long as the step does;
// the rows pass literals.
Step NeverDelay(const char16_t* address, int side) {
  return [=](Scene& scene) {
    EnterThrough(scene.host_, Open(scene, "Greylisting", 1255).Button(1505), 1257, 216, address, side);
  };
}

void NeverDelayTheNetwork(Scene& scene) {
  EnterThrough(scene.host_, Open(scene, "Greylisting", 1259).Button(1005), 19286, 1013, u"127.0.1.0/24");
}

// Greylisting is already on here, yet the row expects its first mail to arrive, because the
// whitelist spares the sender. The row's change then ends that exception on page 1255, and the
// same mail is delayed.
void GreylistButForTheWhitelist(Scene& scene) {
  scene.Configure(u"UPDATE antispam2 SET checkwhitelist = 1");
  scene.Configure(u"INSERT INTO antispam2_whitelist (entry, type) VALUES ('ann@example.com', 5)");
  Greylist(scene);
}

// The /32 fits one address alone, the client of kStranger, so the row's first mail arrives in
// spite of greylisting.
void GreylistButForTheIpWhitelist(Scene& scene) {
  scene.Configure(u"INSERT INTO ipallow (ip, mask) VALUES ('127.0.1.8/32', '')");  // which is switched off
  Greylist(scene);
}

// It has something against the server 192.0.2.7, and against links to spam.example.
struct Accuser : testing_support::DnsServer {
  Accuser() {
    for (const char* name : {"7.2.0.192.servers.test", "7.2.0.192.dynamic.test", "spam.example.links.test"})
      Add(name, DnsType::kA, {"127.0.0.2"});
    Add("example.com", DnsType::kTxt, {"v=spf1 ip4:198.51.100.1 -all"});
    Add("doubt.example", DnsType::kTxt, {"v=spf1 ip4:198.51.100.1 ~all"});
    // This one does allow 192.0.2.7. It counts only once SpfSparesAForwarder has clicked button
    // 1011.
    Add("spf.trusted-forwarder.org", DnsType::kTxt, {"v=spf1 ip4:192.0.2.7 -all"});
  }
};

// The test is a perimeter server, which has got the mail from that server.
void AskTheAccuser(Scene& scene) {
  scene.Configure(u"UPDATE edt SET notperimetersmtp = 1");
  scene.Configure(u"INSERT INTO perimetersmtpservers (ip) VALUES ('127.0.0.1')");
  ui::Page& page = scene.OpenPage("Anti-spam/Anti-spam settings", 1134);
  Click(page.Button(1280));
  // The first call of The makes the DNS server and the scene keeps it, so it goes on answering for
  // as long as the mails are judged.
  Type(page.Edit(1281), text::FromUtf8(scene.The<Accuser>().address()));
}

// One letter gives each of these filters its reason: the Received field for the DNS lists and SPF,
// the link for the URL lists, the sender's domain for SPF. Which of them tags it depends on what
// the row has switched on, so it must arrive clean before.
Letter Accused(std::string from = "ann@example.com") {
  return {.from = from,
          .fields = "Received: from mx.example.com ([192.0.2.7]) by gate.localhost\r\n",
          .body = "See http://spam.example/\r\n"};
}

// The pages of the DNS lists and the URL lists share these control numbers; only the filter, the
// page and the zone differ.
Step AskZone(const char* filter, int page_id, const char16_t* zone) {
  return [=](Scene& scene) {
    ui::Page& page = Open(scene, filter, page_id);
    Click(page.Button(1015));
    EnterThrough(scene.host_, page.Button(1188), 10021, 216, zone);
  };
}

void AskAboutPrivateConnections(Scene& scene) {
  ui::Page& page = Open(scene, "DNS block lists", 10035);
  Click(page.Button(1331));
  Type(page.Edit(1332), u"dynamic.test");
  // The box is announced last because it comes after this function, when the table closes the
  // sheet with OK.
  scene.host_.ExpectBox(597);
}

// Level 1 catches example.com's -all but lets doubt.example's ~all through; level 2 catches that
// as well.
Step SpfLevel(int level) {
  return [=](Scene& scene) {
    Slide(Open(scene, "SPF", 19287).Slider(4178), level);
    scene.host_.ExpectBox(535);
  };
}

void SpareTheNetwork(Scene& scene) {
  ui::Page& page = Open(scene, "SPF", 19288);
  Click(page.Button(1009));
  EnterThrough(scene.host_, page.Button(1005), 19286, 1013, u"192.0.2.0/24");
}

// One list serves both directions: the rows enter a sender's domain, example.com, and the
// recipients' domain, @localhost. As in NeverDelay, the address must outlive the step.
Step Spare(const char16_t* address) {
  return [=](Scene& scene) {
    ui::Page& page = Open(scene, "SPF", 19288);
    Click(page.Button(1010));
    EnterThrough(scene.host_, page.Button(1007), 10023, 216, address);
  };
}

// Ann becomes the only user that is added here, so Bob, to whom the row's mail goes, is unlisted
// once recipients are checked.
void ListAnn(Scene& scene) {
  scene.Connect("userlist.mdb")->Execute(u"INSERT INTO usertable (ID, mail) VALUES ('ann', 'ann@localhost')");
}

void CheckRecipients(Scene& scene) {
  Click(Open(scene, "Recipient check", 22601).Button(11));
}

// Bob has had mail, and a mailbox since.
void CheckRecipientsWithoutBob(Scene& scene) {
  CheckRecipients(scene);
  scene.host_.ExpectBox(23803, 1);
}

// The directory knows Ann alone. Its access rule lets users who have logged in read, and lets
// others do no more than log in, so the check can find her only with the reader's name and
// password that AskTheDirectory types.
struct DirectoryOfAnn : DirectoryServer {
  DirectoryOfAnn()
      : DirectoryServer(
            {.entries = User("ann", "mail: ann@localhost\n"), .settings = "access to * by users read by * auth"}) {}
};

void AskTheDirectory(Scene& scene) {
  ui::Page& page = Open(scene, "Recipient check", 22601);
  Click(page.Button(20));
  Type(page.Edit(22), u"127.0.0.1");
  // The port is known only once the directory runs; the first call of The starts it and keeps it
  // for the scene.
  Type(page.Edit(23), text::Format(u"%d", scene.The<DirectoryOfAnn>().port()));
  Choose(page.Combo(26), 1);
  Type(page.Edit(27), text::FromUtf8(DirectoryServer::kReader));
  Type(page.Edit(28), text::FromUtf8(DirectoryServer::kPassword));
  scene.host_.ExpectBox(23804);
}

const Letter kStranger = {.client = "127.0.1.8"};
// Initialised before kChanges, whose rows copy it; below the table it would still be empty when
// they do.
const Step kLowSpf = Both(AskTheAccuser, SpfLevel(1));

// clang-format off
const Change kChanges[] = {
    // name, prepare, change, mail, before, after
    {"GreylistingDelays", {}, Greylist, kStranger, Clean, Delayed},
    {"GreylistingSparesASender", Greylist, NeverDelay(u"*@example.com", kFromIt), kStranger, Delayed, Clean},
    {"GreylistingSparesADomain", Greylist, NeverDelay(u"example.com", kFromIt), kStranger, Delayed, Clean},
    {"GreylistingSparesARecipient", Greylist, NeverDelay(u"bob@localhost", kToIt), kStranger, Delayed, Clean},
    {"GreylistingSparesANetwork", Greylist, NeverDelayTheNetwork, kStranger, Delayed, Clean},
    {"GreylistingIgnoresTheWhitelist", GreylistButForTheWhitelist,
     [](Scene& scene) { Click(Open(scene, "Greylisting", 1255).Button(1511)); }, kStranger, Clean, Delayed},
    {"GreylistingIgnoresTheIpWhitelist", GreylistButForTheIpWhitelist,
     [](Scene& scene) { Click(Open(scene, "Greylisting", 1259).Button(1512)); }, kStranger, Clean, Delayed},
    {"ADnsListCatches", AskTheAccuser, AskZone("DNS block lists", 10035, u"servers.test"), Accused(), Clean, Tagged},
    {"APrivateConnectionIsCaught", AskTheAccuser, AskAboutPrivateConnections, Accused(), Clean, Tagged},
    {"AUrlListCatches", AskTheAccuser, AskZone("URL block lists", 22600, u"links.test"), Accused(), Clean, Tagged},
    {"SpfCatches", AskTheAccuser, SpfLevel(1), Accused(), Clean, Tagged},
    {"AStricterSpfCatchesADoubt", kLowSpf, SpfLevel(2), Accused("ann@doubt.example"), Clean, Tagged},
    {"SpfSparesANetwork", kLowSpf, SpareTheNetwork, Accused(), Tagged, Clean},
    {"SpfSparesASender", kLowSpf, Spare(u"example.com"), Accused(), Tagged, Clean},
    {"SpfSparesRecipients", kLowSpf, Spare(u"@localhost"), Accused(), Tagged, Clean},
    {"SpfSparesAForwarder", kLowSpf,
     [](Scene& scene) { Click(Open(scene, "SPF", 19288).Button(1011)); }, Accused(), Tagged, Clean},
    {"AnUnlistedRecipientIsRefused", ListAnn, CheckRecipientsWithoutBob, {}, Clean, Refused},
    {"TheDirectoryIsAskedForRecipients", CheckRecipients, AskTheDirectory, {}, Clean, Refused},
};
// clang-format on
INSTANTIATE_TEST_SUITE_P(Checks, ConsoleChangeTest, testing::ValuesIn(kChanges), testing::PrintToStringParamName());

}  // namespace
}  // namespace suite_testing
