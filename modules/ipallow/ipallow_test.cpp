// The IP whitelist in a real engine: its networks, and the address that it judges.
#include "modules/lists/testing/list_scene.h"
#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/text/convert.h"

namespace {

using namespace lists_testing;
using testing::Contains;
using testing::HasSubstr;
using testing::Not;

class IPAllowTest : public ListTest {
 protected:
  IPAllowTest() : ListTest("ipallow", "ase_ipallow") {
    Configure("UPDATE edt SET ipallow = 1");
    Configure(
        "INSERT INTO ipallow (ip, mask) VALUES ('192.0.2.0/25', NULL), ('198.51.100.0', '255.255.255.0'), "
        "('203.0.113.7', NULL), "
        "(NULL, NULL), ('2001:db8::/32', '')");
  }

  // The mark.
  std::optional<LONG> SendFrom(const char16_t* address, const Sample& sample = {}) {
    prepared_ = {{ORVEL_MTAMSGPROPS_CONNECTION_SERVER_IP_ADDRESS, com::Variant(address)}};
    Send(sample);
    EXPECT_EQ(Get(ORVEL_ASEMSGPROPS_SPAM).vt, VT_EMPTY);
    return Number(ORVEL_ASEMSGPROPS_WHITELISTED, VT_BOOL);
  }
};

TEST_F(IPAllowTest, WelcomesTheListedNetworks) {
  const std::pair<const char16_t*, LONG> cases[] = {
      {u"192.0.2.127", -1},      {u"192.0.2.128", 0}, {u"198.51.100.9", -1}, {u"203.0.113.7", 0},
      {u"2001:DB8::1%eth0", -1}, {u"2001:db9::1", 0}, {u"nonsense", 0},
  };
  for (const auto& [address, mark] : cases) {
    EXPECT_EQ(SendFrom(address), mark) << text::ToUtf8(address);
    EXPECT_EQ(Text(QLS_ACTIONS_PROP_ACTIONING_MODULE_NAME), mark ? "whitelist" : "");
  }
  SendFrom(u"192.0.2.1");
  EXPECT_EQ(Text(QLS_ACTIONS_PROP_BLOCK_REPORT), "The mail came from 192.0.2.1, which is on the IP whitelist");
}

TEST_F(IPAllowTest, TheRegistryChoosesBetweenReceivedLinesAndConnection) {
  const Sample relayed = {.subject = "Hello\r\nReceived: from mx.example ([192.0.2.1]) by here.example with SMTP"};
  EXPECT_EQ(SendFrom(u"192.0.2.200", relayed), -1);
  SetValue(u"IPFromHeaders", 1);
  Refresh();
  EXPECT_EQ(SendFrom(u"192.0.2.200", relayed), 0);
}

TEST_F(IPAllowTest, LeavesNoMarkWhenItFailsOrIsOff) {
  Send();
  EXPECT_EQ(Get(ORVEL_ASEMSGPROPS_WHITELISTED).vt, VT_EMPTY);
  EXPECT_THAT(lines(), Contains(HasSubstr("Failed to get connecting IP address")));
  EXPECT_THAT(sys::ReadWholeFile(sys::LogFolder() + "/ase_ipallow.orvel_log.txt").value(), Not(HasSubstr(",\"error")));

  Configure("UPDATE edt SET ipallow = 0");
  Refresh();
  EXPECT_EQ(SendFrom(u"192.0.2.1"), std::nullopt);
  EXPECT_THAT(lines(), Not(Contains(">> Message Processing Block")));
}

TEST_F(IPAllowTest, KeepsItsRangesWhileTheNewOnesCannotBeRead) {
  Refresh();
  Configure("DROP TABLE ipallow");
  Refresh();
  EXPECT_EQ(SendFrom(u"192.0.2.1"), -1);
}

}  // namespace
