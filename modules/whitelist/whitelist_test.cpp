// The whitelist in a real engine: entries, learnt addresses, bounces, and databases that fail.
#include <filesystem>

#include "modules/dnsfailsafe/testing/reputation_scene.h"
#include "modules/lists/testing/list_scene.h"
#include "platform/system/path.h"
#include "platform/testing/address_spellings.h"
#include "platform/text/convert.h"

namespace {

using namespace lists_testing;
using testing::Contains;

// The tests write rows into the engine's databases, send a sample mail and look at who acted on
// it. Types 0, 2 and 4 in the rows are for recipients, 1 and 5 for senders.
class WhitelistTest : public ListTest {
 protected:
  // All domains vouch for every server.
  WhitelistTest() : ListTest("Whitelist", "ase_whitelist") {
    // A learnt address counts only if SPF says yes for the envelope's domain. With this answer for
    // every name, the tests of learnt addresses turn on the address and the domains alone.
    names_.SetBelow("", {{.records = {{"x.example", net::DnsType::kTxt, 60, {"v=spf1 +all"}}}}});
    Configure("UPDATE dns_server SET use_default = 0, name = '" + names_.address() + "'");
    // SPF judges the address of the connecting server, so the mails need one.
    prepared_.push_back({ORVEL_MTAMSGPROPS_CONNECTION_SERVER_IP_ADDRESS, com::Variant(u"192.0.2.1")});
  }

  // Replaces what was listed before, on which tests rely that call it twice. The argument goes
  // into SQL as it is: a quoted entry, a comma and the type.
  void List(const std::string& entry_and_type) const { ListOnly("antispam2_whitelist", entry_and_type); }
  // The address is put between quotes unchanged, so the caller has to double a quote in it, as in
  // "o''neil".
  void Learn(const std::string& address) const {
    scene_.Execute("autoallow.mdb", text::FromUtf8("INSERT INTO autoallow (entry) VALUES ('" + address + "')"));
  }
  // Beyond the answer, this checks for each mail that the whitelisted property agrees with it (-1
  // is a COM true), and that nothing has marked the mail as spam or set the data log's plugin.
  bool IsWelcome(const Sample& sample = {}) {
    Send(sample);
    const bool is_welcome = Text(QLS_ACTIONS_PROP_ACTIONING_MODULE_NAME) == "whitelist";
    EXPECT_EQ(Number(ORVEL_ASEMSGPROPS_WHITELISTED, VT_I2), is_welcome ? -1 : 0);
    EXPECT_EQ(Get(ORVEL_ASEMSGPROPS_SPAM).vt, VT_EMPTY);
    EXPECT_EQ(Get(QLS_ACTIONS_PROP_DATALOG_PLUGIN_ID).vt, VT_EMPTY);
    return is_welcome;
  }

  // A bounce has an empty envelope sender, so the postmaster stands only in the header.
  static Sample Bounce(const std::string& postmaster, const std::string& returned_to) {
    return {.from = postmaster, .sender = "<>", .returned_to = returned_to};
  }

  testing_support::DnsServer names_;
};

TEST_F(WhitelistTest, AFailedReadKeepsTheOldWildcards) {
  List("'*@header.example', 1");
  Refresh();
  EXPECT_TRUE(IsWelcome());
  // The type is no number, so the read is not whole and ReadKinds keeps the patterns it has. The
  // default sample, from header.example, therefore stays welcome.
  List("'*@other.example', 'unreadable'");
  Refresh();
  EXPECT_TRUE(IsWelcome());
  // A whole read does replace the old patterns, so they are not kept for good.
  List("'*@other.example', 1");
  Refresh();
  EXPECT_FALSE(IsWelcome());
}

TEST_F(WhitelistTest, EachTypeIsForItsOwnAddresses) {
  for (const TypedRow& row : RowsOfAllTypes()) {
    List(row.entry_and_type);
    Refresh();
    EXPECT_EQ(IsWelcome(), row.is_for_sample) << row.entry_and_type;
  }
}

// The pattern lets in both senders. Bob's whole address is in the blacklist and overrules it; for
// Ann the blacklist has only a pattern, which does not count as her whole address.
TEST_F(WhitelistTest, WhoeverIsBlockedByHisWholeAddressIsNotAllowedByAPattern) {
  const Sample bob = {.from = "Bob@x.example"}, ann = {.from = "ann@x.example"};
  List("'*@x.example', 5");
  Configure("INSERT INTO antispam2_blacklist (entry, type) VALUES ('bob@x.example', 1), ('*@x.example', 5)");
  Refresh();
  EXPECT_FALSE(IsWelcome(bob));
  EXPECT_TRUE(IsWelcome(ann));
  // His whole address in the whitelist outweighs the one in the blacklist. No Refresh is needed:
  // whole addresses are asked of the database for each mail, while patterns are read by
  // RefreshConfig.
  Configure("INSERT INTO antispam2_whitelist (entry, type) VALUES ('bob@x.example', 5)");
  EXPECT_TRUE(IsWelcome(bob));
  // This also drops Bob's own entry, so what lets him in below is the pattern, with the blacklist
  // switched off.
  List("'*@x.example', 1");
  Configure("UPDATE antispam2 SET checkblacklist = 0");
  Refresh();
  EXPECT_TRUE(IsWelcome(bob));
}

// The sender chooses who else gets a mail, and whom it names.
TEST_F(WhitelistTest, AnOwnUserWhoIsListedSpeaksForHimselfAlone) {
  // The first mail names the listed user but goes to somebody else, the second also goes to Bob,
  // who is not listed. Only the third goes to him alone; it names him too, because type 0 looks at
  // the header.
  const Sample named = {.to = "postmaster@localhost"}, both = {.recipients = {"bob@localhost", "postmaster@localhost"}};
  const Sample his = {.to = "postmaster@localhost", .recipients = {"postmaster@localhost"}};
  // A whole address is found through the database and a pattern through the list in memory, so
  // both ways are tried.
  for (const char* const entry : {"'postmaster@localhost', ", "'post*@localhost', "}) {
    for (const int type : {0, 2, 4}) {
      List(entry + std::to_string(type));
      Refresh();
      EXPECT_FALSE(IsWelcome(named)) << entry << type;
      EXPECT_FALSE(IsWelcome(both)) << entry << type;
      EXPECT_TRUE(IsWelcome(his)) << entry << type;
    }
  }
  // This address is in no own domain, so being named in the header is enough, whoever receives the
  // mail.
  List("'news@lists.example', 0");
  EXPECT_TRUE(IsWelcome({.to = "news@lists.example"}));
}

TEST_F(WhitelistTest, KnowsAnAddressHoweverItIsWritten) {
  for (const char* const entry : testing_support::kAddressSpellings) {
    List("'" + std::string(entry) + "', 5");
    Refresh();
    EXPECT_TRUE(IsWelcome({.from = testing_support::kPlainAddress})) << entry;
    // One more letter in front makes it another address, so an entry must not match as the end of
    // a longer one.
    EXPECT_FALSE(IsWelcome({.from = std::string("x") + testing_support::kPlainAddress})) << entry;
  }
  // Takes the last spelling out of the list, so that only the learnt address can make the mails
  // below welcome.
  List("'other@example.com', 5");
  Learn(testing_support::kPlainAddress);
  for (const char* const spelling : testing_support::kAddressSpellings)
    EXPECT_TRUE(IsWelcome({.from = spelling, .sender = testing_support::kPlainAddress})) << spelling;
}

TEST_F(WhitelistTest, NoAddressChangesWhatIsAsked) {
  List("'', 5");
  Learn("");
  Learn("o''neil%1@example.org");
  // The empty entries in both databases must not match a mail that has no sender.
  EXPECT_FALSE(IsWelcome({.from = "", .sender = ""}));
  EXPECT_FALSE(IsWelcome({.sender = "x') OR ('1'='1"}));
  // The name in front and the capitals do not matter, and the envelope is in the same domain, as a
  // learnt address needs.
  EXPECT_TRUE(IsWelcome({.from = "Pat <O'Neil%1@example.org>", .sender = "bounce@example.org"}));
  EXPECT_FALSE(IsWelcome({.sender = "o'neil%1@example.org"}));  // only the header's sender counts as learnt
}

TEST_F(WhitelistTest, JudgesABounceLikeAnyMail) {
  Configure("INSERT INTO antispam2_whitelist (entry, type) VALUES ('listed@a.example', 5), ('*@b.example', 1)");
  Learn("learnt@c.example");
  // That the returned mail went to somebody listed or learnt does not help; the bounce is judged
  // by its own sender.
  for (const char* const returned_to : {"listed@a.example", "any@b.example", "learnt@c.example"})
    EXPECT_FALSE(IsWelcome(Bounce("daemon@x.example", returned_to))) << returned_to;
  for (const char* const postmaster : {"listed@a.example", "daemon@b.example"})
    EXPECT_TRUE(IsWelcome(Bounce(postmaster, "nobody@x.example"))) << postmaster;
  // With the empty envelope sender there is no domain to compare with the header's, so a learnt
  // address does not count here.
  EXPECT_FALSE(IsWelcome(Bounce("learnt@c.example", "nobody@x.example"))) << "anybody can send it";
}

TEST_F(WhitelistTest, EachHalfHasItsSwitch) {
  List("'listed@a.example', 5");
  Learn("learnt@b.example");
  // All four settings are tried, so a switch that also moved the other half would show.
  for (const bool listed : {false, true}) {
    for (const bool learnt : {false, true}) {
      Configure("UPDATE antispam2 SET checkwhitelist = " + std::to_string(listed));
      Configure("UPDATE autoallowplugin SET enable_autoallowfiltering = " + std::to_string(learnt));
      Refresh();
      for (const auto& [address, is_on] : {std::pair("listed@a.example", listed), {"learnt@b.example", learnt}}) {
        EXPECT_EQ(IsWelcome({.from = address, .sender = address}), is_on) << address;
      }
    }
  }
}

// Anybody can write in the name of somebody to whom users have written.
TEST(LearntSender, IsWelcomeOnlyInHisOwnName) {
  reputation_testing::ReputationScene scene;
  // The first server passes, the second gets only a soft fail, and any other fails.
  scene.names.Add("partner.example", net::DnsType::kTxt, {"v=spf1 ip4:192.0.2.1 ~ip4:192.0.2.2 -all"});
  scene.names.Add("news.partner.example", net::DnsType::kTxt, {"v=spf1 ip4:192.0.2.9 -all"});
  scene.Execute("autoallow.mdb", u"INSERT INTO autoallow (entry) VALUES ('ann@partner.example')");
  const struct {
    const char* envelope;
    const char* client;
    bool is_welcome;
  } cases[] = {
      {"ann@partner.example", "192.0.2.1", true},
      {"bounce@News.Partner.example", "192.0.2.9", true},
      {"bounce@mail.partner.example", "192.0.2.1", true},
      {"bounce@made-up.partner.example", "192.0.2.9", false},
      {"ann@partner.example", "192.0.2.2", false},
      {"ann@partner.example", "192.0.2.9", false},
      {"eve@evil.example", "192.0.2.1", false},
      {"eve@apartner.example", "192.0.2.1", false},
      {"eve@example", "192.0.2.1", false},
      {"<>", "192.0.2.1", false},
  };
  scene.Start("Whitelist");
  const auto is_welcome = [&](const char* envelope, const char* client) {
    const std::string text = "From: Ann <ann@partner.example>\r\n\r\n";
    return !scene.Judge({.text = text, .ip = client, .sender = envelope, .helo = "x.example"}).empty();
  };
  for (const auto& c : cases)
    EXPECT_EQ(is_welcome(c.envelope, c.client), c.is_welcome) << c.envelope << " " << c.client;

  scene.Execute("autoallow.mdb", u"UPDATE autoallow SET entry = 'bob@silent.example'");
  // The name server now answers with an error, so SPF says neither yes nor no. IsFromItsSender
  // asks for a clear yes.
  scene.names.SetBelow("example", {{.code = 2}});
  EXPECT_FALSE(is_welcome("bob@silent.example", "192.0.2.1"));
}

TEST_F(WhitelistTest, WithoutTheLearntAddressesTheListStillWorks) {
  // Opening the database now fails in CustomInit, which must not keep the module from starting.
  std::filesystem::remove(sys::JoinPath(scene_.folder(), "autoallow.mdb"));
  List("'listed@a.example', 5");
  EXPECT_TRUE(IsWelcome({.from = "listed@a.example"}));
  EXPECT_FALSE(IsWelcome());
}

// Its envelope is in the domain of the default header sender, so once that one is learnt, only
// trouble with the file can keep it out.
const Sample kLearnt = {.sender = "bounce@header.example"};

// Forty mails that each waited would take longer than a minute.
TEST_F(WhitelistTest, OnlyOneMailWaitsForALockedFile) {
  Learn("from@header.example");
  // The engine is already running when the lock comes, unlike in the next test.
  Refresh();
  {
    const Lock lock(scene_, "autoallow.mdb");
    const auto start = std::chrono::steady_clock::now();
    for (int i = 0; i < 40; ++i) EXPECT_FALSE(IsWelcome(kLearnt));
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(60));
    // Shows that the mails were refused because of the lock and not for another reason.
    EXPECT_THAT(lines(), Contains("error: database is locked"));
  }
  EXPECT_TRUE(IsWelcome(kLearnt));
}

TEST_F(WhitelistTest, OpensAFileLaterThatWasLockedAtTheStart) {
  Learn("from@header.example");
  {
    const Lock lock(scene_, "autoallow.mdb");
    EXPECT_FALSE(IsWelcome(kLearnt));
  }
  // A file that could not be opened at the start is not tried again at once, so a minute passes on
  // the scene's clock.
  scene_.clock().Sleep(60'000);
  EXPECT_TRUE(IsWelcome(kLearnt));
}

TEST_F(WhitelistTest, OpensAFileLaterThatWasInExclusiveUseAtTheStart) {
  Learn("from@header.example");
  {
    const std::shared_ptr<void> use = ado::TryExclusiveUse(sys::JoinPath(scene_.folder(), "autoallow.mdb"));
    // Without the exclusive use the refusal below would prove nothing, so the test stops here.
    ASSERT_TRUE(use);
    EXPECT_FALSE(IsWelcome(kLearnt));
  }
  scene_.clock().Sleep(60'000);
  EXPECT_TRUE(IsWelcome(kLearnt));
}

}  // namespace
