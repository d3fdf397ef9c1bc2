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
using testing::HasSubstr;
using testing::Not;

class WhitelistTest : public ListTest {
 protected:
  WhitelistTest() : ListTest("Whitelist", "ase_whitelist") {}

  void List(const std::string& entry_and_type) const { ListOnly("antispam2_whitelist", entry_and_type); }
  void Learn(const std::string& address) const {
    scene_.Execute("autoallow.mdb", text::FromUtf8("INSERT INTO autoallow (entry) VALUES ('" + address + "')"));
  }
  bool IsWelcome(const Sample& sample = {}) {
    Send(sample);
    const bool is_welcome = Text(QLS_ACTIONS_PROP_ACTIONING_MODULE_NAME) == "whitelist";
    EXPECT_EQ(Number(ORVEL_ASEMSGPROPS_WHITELISTED, VT_I2), is_welcome ? -1 : 0);
    EXPECT_EQ(Get(ORVEL_ASEMSGPROPS_SPAM).vt, VT_EMPTY);
    EXPECT_EQ(Get(QLS_ACTIONS_PROP_DATALOG_PLUGIN_ID).vt, VT_EMPTY);
    return is_welcome;
  }
  std::optional<LONG> outcome() { return Number(ORVEL_ASEMSGPROPS_WHITELISTED_NDR, VT_INT); }

  static Sample Bounce(const std::string& postmaster, const std::string& returned_to) {
    return {.from = postmaster, .sender = "<>", .returned_to = returned_to};
  }
};

TEST_F(WhitelistTest, AFailedReadKeepsTheOldWildcards) {
  List("'*@header.example', 1");
  Refresh();
  EXPECT_TRUE(IsWelcome());
  List("'*@other.example', 'unreadable'");
  Refresh();
  EXPECT_TRUE(IsWelcome());
  List("'*@other.example', 1");
  Refresh();
  EXPECT_FALSE(IsWelcome());
}

TEST_F(WhitelistTest, EachTypeIsForItsOwnAddresses) {
  for (const TypedRow& row : RowsOfAllTypes()) {
    List(row.entry_and_type);
    Refresh();
    EXPECT_EQ(IsWelcome(), row.is_for_sample) << row.entry_and_type;
    EXPECT_EQ(outcome(), std::nullopt);
  }
}

TEST_F(WhitelistTest, KnowsAnAddressHoweverItIsWritten) {
  for (const char* const entry : testing_support::kAddressSpellings) {
    List("'" + std::string(entry) + "', 5");
    Refresh();
    EXPECT_TRUE(IsWelcome({.from = testing_support::kPlainAddress})) << entry;
    EXPECT_FALSE(IsWelcome({.from = std::string("x") + testing_support::kPlainAddress})) << entry;
  }
  List("'other@example.com', 5");
  Learn(testing_support::kPlainAddress);
  for (const char* const spelling : testing_support::kAddressSpellings)
    EXPECT_TRUE(IsWelcome({.from = spelling, .sender = testing_support::kPlainAddress})) << spelling;
}

TEST_F(WhitelistTest, NoAddressChangesWhatIsAsked) {
  List("'', 5");
  Learn("");
  Learn("o''neil%1@example.org");
  EXPECT_FALSE(IsWelcome({.from = "", .sender = ""}));
  EXPECT_FALSE(IsWelcome({.sender = "x') OR ('1'='1"}));
  EXPECT_TRUE(IsWelcome({.from = "Pat <O'Neil%1@example.org>", .sender = "bounce@example.org"}));
  EXPECT_FALSE(IsWelcome({.sender = "o'neil%1@example.org"}));  // only the header's sender counts as learnt
}

TEST_F(WhitelistTest, JudgesReportsByWhomTheyAnswerFor) {
  Configure(
      "INSERT INTO antispam2_whitelist (entry, type) VALUES ('exact@a.example', 5), ('*@b.example', 1), "
      "('reader@c.example', 0), ('*@d.example', 2), ('bob@localhost', 2)");
  Learn("learnt@Mail.e.example");
  Learn("learnt@xn--bcher-kva.example");
  const std::string stranger = "daemon@x.example", away = "Out of Office AutoReply: Hello";
  std::string crowd;
  for (int i = 0; i < 9; ++i) crowd += "guess" + std::to_string(i) + "@mail.e.example, ";
  const struct {
    Sample sample;
    LONG outcome;
  } cases[] = {
      {Bounce(stranger, "nobody@x.example"), 0},
      {Bounce(stranger, "nobody@x.example, Exact@a.example"), 1},
      {Bounce(stranger, "any@b.example"), 1},
      {Bounce(stranger, "reader@c.example"), 0},  // is no sender's entry
      {Bounce(stranger, "learnt@mail.e.example"), 1},
      {Bounce("reader@c.example", "nobody@x.example"), 2},
      {Bounce("daemon@d.example", "nobody@x.example"), 2},
      {Bounce("daemon@mail.E.example", "nobody@x.example"), 0},
      {Bounce(stranger, "learnt@mail.e.example, " + crowd), 0},
      {{.from = stranger, .sender = "eve@x.example", .returned_to = "learnt@mail.e.example"}, 0},
      {Bounce("", "nobody@x.example"), 0},
      {{.from = "learnt@mail.e.example", .sender = "learnt@mail.e.example", .subject = away}, 2},
      {{.from = "learnt@mail.e.example", .sender = "<>", .subject = away}, 0},
      {{.from = "other@mail.e.example", .sender = "other@mail.e.example", .subject = away}, 0},
      {{.sender = "daemon@e.example", .subject = away}, 0},
      {{.sender = "daemon@mail", .subject = away}, 0},
      {{.sender = "daemon@example", .subject = away}, 0},
      {{.sender = "daemon@%", .subject = away}, 0},
      {{.sender = "daemon@_.example", .subject = away}, 0},
      {{.sender = "daemon@[a-z]ü%", .subject = away}, 0},
      {{.sender = "daemon@", .subject = away}, 0},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.sample.from + " " + c.sample.sender + " " + c.sample.returned_to.value_or(""));
    EXPECT_EQ(IsWelcome(c.sample), c.outcome != 0);
    EXPECT_EQ(outcome(), c.outcome);
  }
  EXPECT_TRUE(IsWelcome());
  EXPECT_EQ(outcome(), std::nullopt);
}

TEST_F(WhitelistTest, EachHalfHasItsSwitch) {
  List("'listed@a.example', 5");
  Learn("learnt@b.example");
  for (const bool listed : {false, true}) {
    for (const bool learnt : {false, true}) {
      Configure("UPDATE antispam2 SET checkwhitelist = " + std::to_string(listed));
      Configure("UPDATE autoallowplugin SET enable_autoallowfiltering = " + std::to_string(learnt));
      Refresh();
      for (const auto& [address, is_on] : {std::pair("listed@a.example", listed), {"learnt@b.example", learnt}}) {
        EXPECT_EQ(IsWelcome({.from = address, .sender = address}), is_on) << address;
        EXPECT_EQ(IsWelcome(Bounce("daemon@x.example", address)), is_on) << address;
        EXPECT_EQ(outcome().has_value(), listed || learnt);
      }
      EXPECT_EQ(IsWelcome(Bounce("listed@a.example", "nobody@x.example")), listed);
    }
  }
}

// Anybody can write in the name of somebody to whom users have written.
TEST(LearntSender, IsWelcomeOnlyInHisOwnName) {
  reputation_testing::ReputationScene scene;
  scene.names.Add("partner.example", net::DnsType::kTxt, {"v=spf1 ip4:192.0.2.1 ~ip4:192.0.2.2 -all"});
  scene.names.Add("news.partner.example", net::DnsType::kTxt, {"v=spf1 ip4:192.0.2.9 -all"});
  scene.Execute("autoallow.mdb", u"INSERT INTO autoallow (entry) VALUES ('ann@partner.example')");
  const struct {
    const char* envelope;
    const char* client;
    bool is_welcome;
    bool is_welcome_without_spf;
  } cases[] = {
      {"ann@partner.example", "192.0.2.1", true, true},
      {"bounce@News.Partner.example", "192.0.2.9", true, true},
      {"bounce@mail.partner.example", "192.0.2.1", true, true},
      {"bounce@made-up.partner.example", "192.0.2.9", false, true},
      {"ann@partner.example", "192.0.2.2", false, true},
      {"ann@partner.example", "192.0.2.9", false, true},
      {"eve@evil.example", "192.0.2.1", false, false},
      {"eve@apartner.example", "192.0.2.1", false, false},
      {"eve@example", "192.0.2.1", false, false},
      {"<>", "192.0.2.1", false, false},
  };
  scene.Start("Whitelist");
  for (const bool has_spf : {false, true}) {
    scene.Set("UPDATE spfmain SET rejlevel = " + std::to_string(has_spf ? 2 : 0));
    scene.Refresh();
    for (const auto& c : cases) {
      const std::string report = scene.Judge({.text = "From: Ann <ann@partner.example>\r\n\r\n",
                                              .ip = c.client,
                                              .sender = c.envelope,
                                              .helo = "x.example"});
      EXPECT_EQ(!report.empty(), has_spf ? c.is_welcome : c.is_welcome_without_spf) << c.envelope << " " << c.client;
    }
  }
}

TEST_F(WhitelistTest, WithoutTheLearntAddressesTheListStillWorks) {
  std::filesystem::remove(sys::JoinPath(scene_.folder(), "autoallow.mdb"));
  List("'listed@a.example', 5");
  EXPECT_TRUE(IsWelcome({.from = "listed@a.example"}));
  EXPECT_FALSE(IsWelcome());
  EXPECT_FALSE(IsWelcome(Bounce("listed@a.example", "nobody@x.example")));
  EXPECT_EQ(outcome(), 0);
  EXPECT_THAT(lines(), Not(Contains(HasSubstr("processing postmaster"))));
}

const Sample kLearnt = {.sender = "bounce@header.example"};

// Forty mails that each waited would take longer than a minute.
TEST_F(WhitelistTest, OnlyOneMailWaitsForALockedFile) {
  Learn("from@header.example");
  Refresh();
  {
    const Lock lock(scene_, "autoallow.mdb");
    const auto start = std::chrono::steady_clock::now();
    for (int i = 0; i < 40; ++i) EXPECT_FALSE(IsWelcome(kLearnt));
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(60));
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
  scene_.clock().Sleep(60'000);
  EXPECT_TRUE(IsWelcome(kLearnt));
}

TEST_F(WhitelistTest, OpensAFileLaterThatWasInExclusiveUseAtTheStart) {
  Learn("from@header.example");
  {
    const std::shared_ptr<void> use = ado::TryExclusiveUse(sys::JoinPath(scene_.folder(), "autoallow.mdb"));
    ASSERT_TRUE(use);
    EXPECT_FALSE(IsWelcome(kLearnt));
  }
  scene_.clock().Sleep(60'000);
  EXPECT_TRUE(IsWelcome(kLearnt));
}

}  // namespace
