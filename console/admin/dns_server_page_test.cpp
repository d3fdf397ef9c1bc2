// The page that chooses the filters' name server, and its test button.
#include "console/testing/console_test.h"
#include "platform/net/dns.h"
#include "platform/testing/dns_server.h"
#include "platform/text/convert.h"

namespace console {
namespace {

using testing::ElementsAre;
using ui::user::Click;
using ui::user::Type;

class DnsServerPageTest : public ConsoleTest {
 protected:
  enum { kSystem = 1279, kOwn = 1280, kName = 1281, kTest = 1090 };
  ui::Page& Open() { return OpenPage("Anti-spam/Anti-spam settings", 1134); }
};

TEST_F(DnsServerPageTest, AnOwnServerNeedsAName) {
  ui::Page& page = Open();
  EXPECT_FALSE(page.Edit(kName).enabled());
  Click(page.Button(kOwn));
  // These go through the branches of IsServer: no text, a bad name, a network, an empty port,
  // ports just outside 1 to 65535, a blank before the colon, and brackets around a name.
  for (const char16_t* bad :
       {u"", u"a..b", u"192.0.2.0/24", u"dns:", u"dns:0", u"dns:65536", u"dns :53", u"[dns]:53"}) {
    Type(page.Edit(kName), bad);
    host_.ExpectBox(472);
    EXPECT_FALSE(page.sheet()->Apply()) << text::ToUtf8(bad);
  }
  for (const std::string good : {"dns.example.com", "192.0.2.7", "2001:db8::1", "192.0.2.7:5353", "[2001:db8::1]:53"}) {
    // The blank in front is accepted, and the stored name lacks it.
    Type(page.Edit(kName), text::FromUtf8(" " + good));
    EXPECT_TRUE(page.sheet()->Apply());
    EXPECT_THAT(Stored(u"SELECT * FROM dns_server", {u"use_default", u"name"}), ElementsAre("0|" + good));
  }
}

TEST_F(DnsServerPageTest, AnyNumberButZeroIsTheSystemsServer) {
  config_->Execute(u"UPDATE dns_server SET use_default = 2, name = NULL");
  ui::Page& page = Open();
  EXPECT_TRUE(page.Button(kSystem).checked());
  // Nothing on the page was touched, so it is marked as changed to make Ok store it. The 2 then
  // becomes 1, the value bound to the system's button.
  page.SetModified();
  EXPECT_TRUE(page.sheet()->Ok());
  EXPECT_THAT(Stored(u"SELECT * FROM dns_server", {u"use_default"}), ElementsAre("1"));
}

TEST_F(DnsServerPageTest, TheTestAsksTheServerThatIsShown) {
  testing_support::DnsServer system, own;
  // The system's server is replaced by a local one, so the first query stays on this machine.
  net::SetSystemDnsServer(system.address());
  ui::Page& page = Open();
  host_.ExpectBox(580);
  Click(page.Button(kTest));
  // Testing only reads the page and must not mark it as changed.
  EXPECT_FALSE(page.modified());

  Click(page.Button(kOwn));
  Type(page.Edit(kName), text::FromUtf8(own.address()));
  host_.ExpectBox(580);
  Click(page.Button(kTest));
  // The message names the typed server, although it has not been saved yet.
  EXPECT_THAT(text::ToUtf8(host_.boxes.back().text), testing::HasSubstr(own.address()));

  // No server is expected on port 1, so the answer is 578, which stands for a server that cannot
  // be asked, and not 579.
  Type(page.Edit(kName), u"127.0.0.1:1");
  host_.ExpectBox(578);
  Click(page.Button(kTest));
}

}  // namespace
}  // namespace console
