// The SPF module in a real engine: levels, exceptions, and settings that cannot be read.
#include <gmock/gmock.h>

#include "modules/dnsfailsafe/testing/reputation_scene.h"
#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"

namespace {

using namespace reputation_testing;
using namespace testing;

// Judges mail through the running engine and looks at the verdict text, the marks and the module's
// log file. Records are published first and settings written to the database. A change made after
// Start() is followed by Refresh(), except where a test is about the module taking it by itself.
class SpfTest : public Test, protected ReputationScene {
 protected:
  SpfTest() {
    Publish("example.com", "ip4:198.51.100.1 -all");
    // Level 1 is the lowest at which a hard fail counts as spam, and a soft fail does not count
    // yet.
    Set("UPDATE spfmain SET rejlevel = 1");
  }
  void Publish(const std::string& domain, const std::string& terms) {
    names.Add(domain, net::DnsType::kTxt, {"v=spf1 " + terms});
  }
  bool IsSpam(const Mail& mail) { return Judge(mail).find("SPF") != std::string::npos; }
  static std::string Log() { return sys::ReadWholeFile(sys::JoinPath(sys::LogFolder(), "ase_spf.txt")).value_or(""); }
};

TEST_F(SpfTest, ActsByItsLevel) {
  Publish("pass.test", "+all");
  Publish("softfail.test", "~all");
  Publish("neutral.test", "?all");
  Publish("unknown.test", "nonsense");
  names.SetBelow("error.test", {{.code = 2}});
  // from_level is the lowest level at which the result is spam; 9 lies above the levels tried and
  // so means not at all. For example, softfail.test is no spam at 0 and 1, is spam at 2 and 3, and
  // again is none at 4.
  const struct {
    const char* domain;
    int from_level;
    const char* reason;
  } cases[] = {{"example.com", 1, "60002"}, {"softfail.test", 2, "60003"}, {"neutral.test", 3, "60004"},
               {"none.test", 3, "60001"},   {"unknown.test", 3, "60005"},  {"pass.test", 9, ""},
               {"a.error.test", 9, ""}};
  Start("spf");
  for (int level = 0; level <= 4; ++level) {
    Set("UPDATE spfmain SET rejlevel = " + std::to_string(level));
    Refresh();
    for (const auto& c : cases) {
      const bool is_spam = level >= c.from_level && level <= 3;
      EXPECT_EQ(IsSpam({.sender = std::string("ann@") + c.domain}), is_spam) << c.domain << " " << level;
      const std::string verdict = std::string("spf plugin=22:6 reason=3:") + c.reason + " spam=11:-1";
      EXPECT_EQ(marks(), is_spam ? verdict : level ? " spam=11:0" : "");
    }
    // Level 0 comes first in the loop, so no question of another level can be mistaken for one of
    // its own.
    EXPECT_TRUE(level > 0 || NewQuestions().empty());
  }
}

TEST_F(SpfTest, BelievesTheReceivedLinesBeforeTheConnection) {
  Start("spf");
  const std::string received = "Received: from x ([198.51.100.1]) by y\r\n\r\n";
  EXPECT_FALSE(IsSpam({.text = received}));
  // Without a sender the HELO name is judged in its place, and example.com does not permit the
  // connecting address.
  for (const char* nobody : {"", "<>"}) EXPECT_TRUE(IsSpam({.sender = nobody, .helo = "example.com"})) << nobody;
  EXPECT_FALSE(IsSpam({.text = "Received: from x ([192.0.2.1]) by y\r\n\r\n", .sender = "", .helo = "example.com"}));

  // The exists term passes when the expanded name has an A record. Only the name with
  // mx.example.com has one, so the verdict shows what %{h} was replaced with.
  Publish("macro.test", "exists:%{h}.known.test -all");
  names.Add("mx.example.com.known.test", net::DnsType::kA, {"192.0.2.1"});
  EXPECT_FALSE(IsSpam({.text = "Received: from x ([192.0.2.1]) by y\r\n\r\n", .sender = "ann@macro.test"}));
  EXPECT_TRUE(IsSpam({.text = received, .sender = "ann@macro.test"}));

  // %{d2} keeps the last two labels of the domain, here parts.test, so the record permits the
  // address of mail.parts.test.
  Publish("parts.test", "a:mail.%{d2} -all");
  names.Add("mail.parts.test", net::DnsType::kA, {"198.51.100.1"});
  EXPECT_FALSE(IsSpam({.text = received, .sender = "ann@parts.test"}));
}

TEST_F(SpfTest, LeavesOutWhatIsExcluded) {
  // The unreadable entry stands first, to show that those after it are still loaded.
  Set("INSERT INTO spfipwlist (entry) VALUES ('nonsense'), ('2001:db8::/32'), ('203.0.113.0/24')");
  Set("INSERT INTO spfrecwlist (entry) VALUES ('n?ws*@example.com'), ('@open.test')");
  // Only 1 turns the list on. With -1 it stays off, so all five mails are spam at first.
  Set("UPDATE spfmain SET ipallow = -1");
  const Mail excluded[] = {From("203.0.113.9"),
                           From("::ffff:203.0.113.9"),
                           From("2001:db8::9"),
                           {.sender = "NEWS1@example.com"},
                           {.recipients = {"a@open.test", "b@open.test"}}};
  Start("spf");
  for (const Mail& mail : excluded) EXPECT_TRUE(IsSpam(mail)) << &mail - excluded;
  Set("UPDATE spfmain SET ipallow = 1, recipwhitelist = 1");
  Refresh();
  for (const Mail& mail : excluded) EXPECT_FALSE(IsSpam(mail)) << &mail - excluded;
  // One recipient who is not on the list is enough for the mail to be judged.
  EXPECT_TRUE(IsSpam({.recipients = {"a@open.test", "bob@localhost"}}));
  EXPECT_THAT(Log(), HasSubstr("IP whitelist entry [nonsense] is no address"));
}

TEST_F(SpfTest, KeepsItsTestValuesUntilItsEnd) {
  sys::RegKey product;
  product.Open(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Orvel\\QL15");
  product.SetText(u"spftestip", u"192.0.2.9");
  Start("spf");
  product.DeleteValue(u"spftestip");
  Refresh();
  EXPECT_TRUE(IsSpam(From("198.51.100.1")));
}

TEST_F(SpfTest, AsksAnotherServerAfterTheRefresh) {
  testing_support::DnsServer other;
  other.Add("example.com", net::DnsType::kTxt, {"v=spf1 +all"});
  Start("spf");
  EXPECT_TRUE(IsSpam({}));
  Set("UPDATE dns_server SET name = '" + other.address() + "'");
  Refresh();
  EXPECT_FALSE(IsSpam({}));
}

TEST_F(SpfTest, TellsTheEngineOfSettingsThatItCannotRead) {
  Start("spf");
  Set("UPDATE spfmain SET ipallow = 1");
  // The NULL makes the reading of the whole list fail, and with it the refresh.
  Set("INSERT INTO spfipwlist (entry) VALUES (NULL)");
  Refresh();
  EXPECT_THAT(Log(), AllOf(HasSubstr("Error loading SPF IP whitelist"), HasSubstr("RefreshContext: Database failed")));
  // The running module goes on judging after the failed refresh; after the new start below, no SPF
  // verdict is expected.
  EXPECT_TRUE(IsSpam({}));
  Start("spf");
  EXPECT_FALSE(IsSpam({}));
  EXPECT_THAT(Log(), HasSubstr("RefreshContext Failed (0x80004005)"));
}

TEST_F(SpfTest, WaitsForSettingsThatItCouldNotReadAtTheStart) {
  // A view that fails as a locked file does.
  Set("ALTER TABLE spfmain RENAME TO later");
  // SQLite creates the view without complaint, but reading a row fails, as the blob is larger than
  // its default limit of 1,000,000,000 bytes.
  Set("CREATE VIEW spfmain AS SELECT id, zeroblob(2000000000) AS rejlevel FROM later");
  Start("spf");
  EXPECT_EQ(Judge({}), "");
  Set("DROP VIEW spfmain");
  Set("ALTER TABLE later RENAME TO spfmain");
  // Nobody calls Refresh() here: the module has to read the settings again by itself.
  EXPECT_TRUE(IsSpam({}));
}

TEST_F(SpfTest, TakesAChangeOnceTheDatabaseIsNoLongerLocked) {
  Start("spf");
  Set("UPDATE spfmain SET rejlevel = 0");
  const auto writer = Connect("config.mdb");
  // The exclusive lock keeps the refresh from reading. None follows the rollback, so level 0 must
  // arrive without another notice.
  writer->Execute(u"BEGIN EXCLUSIVE");
  Refresh();
  writer->Execute(u"ROLLBACK TRANSACTION");
  EXPECT_EQ(Judge({}), "");
}

}  // namespace
