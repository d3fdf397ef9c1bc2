// The DNS block lists in a real engine: what is asked, which list decides, and what is remembered.
#include <gmock/gmock.h>

#include <thread>

#include "modules/dnsfailsafe/testing/reputation_scene.h"
#include "platform/text/format.h"

namespace {

using namespace reputation_testing;
using namespace testing;

const std::string kListed = "The sending server is on the block list ";
const std::string kRemembered = kListed + "(known from an earlier mail)";

class DnsblockTest : public Test, protected ReputationScene {
 protected:
  // The ids fall from 100 as the zones go in, so the first zone has the highest. A test that
  // expects the first zone to win thus relies on the order of the rows, not of the ids.
  void StartWith(const std::vector<std::string>& zones) {
    Set("UPDATE antispam2 SET checkopenrelay = 1");
    int id = 100;
    for (const std::string& zone : zones) {
      Set(text::Format("INSERT INTO antispam2_openrelay VALUES (%d, '%s', 1, %d)", id, zone, id));
      --id;
    }
    Start("dnsblock");
  }
  std::vector<std::string> Log() { return NewLines("ase_dnsbl"); }

  static Mail Through(const std::vector<std::string>& servers) {
    Mail mail;
    std::string lines;
    for (const std::string& ip : servers) lines += "Received: from x ([" + ip + "]) by y\r\n";
    mail.text.insert(0, lines);
    return mail;
  }
};

TEST_F(DnsblockTest, NamesTheListAndTheReason) {
  const std::string long_zone = "a-zone-whose-name-is-so-long-that-no-address-fits-before-it.test";
  Set("INSERT INTO antispam2_openrelay VALUES (1, 'off.test', 0, 1)");
  Set("UPDATE edt SET dynipcheck_enabled = 1, dynip_server = 'dynamic.test'");
  StartWith({"", long_zone});
  EXPECT_EQ(Judge(From("10.20.30.40")), "");
  EXPECT_EQ(marks(), " spam=2:0");
  EXPECT_THAT(NewQuestions(), UnorderedElementsAre("40.30.20.10.dynamic.test", "40.30.20.10." + long_zone));

  List("1.2.0.192." + long_zone);
  EXPECT_EQ(Judge(Through({"192.0.2.1", "192.0.2.9"})), kListed + long_zone);
  EXPECT_EQ(marks(), "dnsbl plugin=22:5 reason=19:50001 list=3:2 spam=2:-1");
  List("2.2.0.192.dynamic.test");
  EXPECT_THAT(Judge(From("::ffff:192.0.2.2")), HasSubstr("dynamic address"));
  EXPECT_EQ(marks(), "dnsbl plugin=22:5 reason=19:50002 list=3:2 spam=2:-1");
}

TEST_F(DnsblockTest, LetsTheFirstListDecideAndWaitsForNoLaterOne) {
  StartWith({"failing.test", "slow.test", "fast.test", "silent.test"});
  names.SetBelow("failing.test", {{.code = 2}});
  names.SetBelow("slow.test", {{.records = {{"x", net::DnsType::kA, 60, {"10.0.0.1"}}}, .delay = 100}});
  names.SetBelow("silent.test", {{.is_silent = true}});
  List("1.2.0.192.fast.test");
  EXPECT_EQ(Judge({}), kListed + "slow.test");
  EXPECT_LT(std::ranges::count(names.names(), "1.2.0.192.silent.test"), 3);  // a whole wait has three tries
  // Two lists give no answer, but one line is logged: the question to silent.test is cancelled,
  // and that does not count as a failure.
  EXPECT_THAT(Log(), Contains(HasSubstr("Time Out")).Times(1));
}

TEST_F(DnsblockTest, AsksOnceForEachAddressThatItCan) {
  Config().SetNumber(u"DNSBLOCK_CheckAllIps", 1);
  StartWith({"list.test"});
  List("7.2.0.192.list.test");
  EXPECT_EQ(Judge(Through({"IPv6:2001:db8::1", "192.0.2.300", "192.0.2.1", "192.0.2.001", "192.0.2.7", "192.0.2.8"})),
            kListed + "list.test");
  EXPECT_THAT(NewQuestions(), ElementsAre("1.2.0.192.list.test", "7.2.0.192.list.test"));
}

TEST_F(DnsblockTest, StartsNoQuestionAfterThirtySeconds) {
  Config().SetNumber(u"DNSBLOCK_CheckAllIps", 1);
  StartWith({"list.test"});
  names.SetDelay(100);
  std::vector<std::string> servers;
  for (int i = 1; i < 200; ++i) servers.push_back("192.0.2." + std::to_string(i));
  const std::jthread time([&] {
    // The clock may jump only once the pass has noted its start, which the first question proves;
    // an earlier jump would not count.
    WaitForQuestions(1);
    clock().Sleep(30'000);
  });
  EXPECT_EQ(Judge(Through(servers)), "");
  EXPECT_LT(names.questions(), 100);
}

TEST_F(DnsblockTest, RemembersAListingForItsTimeAndItsCheck) {
  Set("UPDATE edt SET dynipcheck_enabled = 1, dynip_server = 'dynamic.test'");
  StartWith({"list.test"});
  List("1.2.0.192.list.test");
  EXPECT_EQ(Judge({}), kListed + "list.test");
  // Four days in milliseconds. At exactly this age the listing still holds; one millisecond later
  // the list is asked again.
  clock().Sleep(345'600'000);
  NewQuestions();
  EXPECT_EQ(Judge({}), kRemembered);
  clock().Sleep(1);
  EXPECT_EQ(Judge({}), kListed + "list.test");

  // The dynamic IP check stays on, but a remembered open relay listing counts only while its own
  // check is on.
  Set("UPDATE antispam2 SET checkopenrelay = 0");
  Refresh();
  EXPECT_EQ(Judge({}), "");
}

TEST_F(DnsblockTest, ForgetsTheOldestListingsWhenThereAreTooMany) {
  Config().SetNumber(u"Debug", 0);
  StartWith({"list.test"});
  names.SetBelow("list.test", {{{{"x", net::DnsType::kA, 0, {"127.0.0.2"}}}}});
  const auto server = [](int i) { return From(text::Format("10.0.%d.%d", i / 256, i % 256)); };
  // Of the 3,502 listings the oldest 525, numbers 0 to 524, are gone at the end. The millisecond
  // after each mail gives every listing its own age, so their order is certain.
  for (int i = 0; i < 3502; ++i) {
    ASSERT_EQ(Judge(server(i)), kListed + "list.test");
    clock().Sleep(1);
  }
  EXPECT_EQ(Judge(server(525)), kRemembered);
  EXPECT_EQ(Judge(server(524)), kListed + "list.test");
}

TEST_F(DnsblockTest, KeepsTheSettingsThatCannotBeRead) {
  StartWith({"list.test"});
  List("1.2.0.192.list.test");
  Set("DROP TABLE antispam2_openrelay");
  Set("DELETE FROM dns_server");
  Refresh();
  // One error is for the name server and one for the open relay lists. Both keep their old values,
  // so the same question can be put again.
  EXPECT_THAT(Log(), Contains(StartsWith("error: COM exception while retrieving")).Times(2));
  EXPECT_EQ(Judge({}), kListed + "list.test");
}

}  // namespace
