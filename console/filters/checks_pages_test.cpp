// The pages of greylisting, the block lists, SPF and the recipient check.
#include <filesystem>

#include "console/common/settings.h"
#include "console/filters/checks_testing.h"
#include "console/testing/console_test.h"
#include "platform/ado/open_file.h"
#include "platform/smtp/mailbox.h"
#include "platform/testing/clock.h"
#include "platform/testing/directory_server.h"
#include "platform/testing/dns_server.h"
#include "platform/text/convert.h"
#include "platform/ui/loop.h"

namespace console {
namespace {

using namespace ui::user;
using testing::ElementsAre;
using testing::HasSubstr;
using testing_support::DirectoryServer;

class ChecksTest : public ConsoleTest {
 protected:
  ui::Page& Open(const std::string& filter, int page) { return OpenPage("Anti-spam/Filters/" + filter, page); }
  std::string LastBox() const { return text::ToUtf8(host_.boxes.back().text); }

  // The text of the box that the button brings.
  std::string Answer(ui::ButtonControl& button, int box) {
    host_.ExpectBox(box);
    EXPECT_TRUE(Click(button));
    host_.Verify();
    return LastBox();
  }
  bool ApplyWith(ui::Page& page, int box) {
    host_.ExpectBox(box);
    return page.sheet()->Apply();
  }
};

TEST_F(ChecksTest, GreylistingBehindAnotherServerIsAdvisedAgainst) {
  config_->Execute(u"UPDATE edt SET notperimetersmtp = 1, greylist = -1");
  ui::Page& page = Open("Greylisting", 1254);
  for (const char* stored : {"1", "0"}) {
    if (!page.Button(1502).checked())
      host_.ExpectDialog(1256, [](ui::Dialog& advice) { Click(advice.Button(ui::kOk)); });
    Click(page.Button(1502));
    EXPECT_TRUE(page.sheet()->Apply());
    EXPECT_THAT(Stored(u"SELECT * FROM edt", {u"greylist"}), ElementsAre(stored));
  }
}

TEST_F(ChecksTest, EachListOfGreylistingWritesOnlyItsOwnRows) {
  config_->Execute(
      u"INSERT INTO GREYLISTING_EXCLUSIONS (String, Type) VALUES ('192.0.2.0\\255.255.255.0', 0), "
      u"('ωμέγα@example.com', 1), ('old@example.com', 2), ('odd@example.com', 7), ('none', NULL)");
  const auto stored = [&] { return Stored(u"SELECT * FROM GREYLISTING_EXCLUSIONS ORDER BY id", {u"String", u"Type"}); };
  ui::Page& page = Open("Greylisting", 1255);
  host_.ExpectBox(397);
  Key(page.Rows(1504), ui::KeyCode::kDelete);
  Type(page.Rows(1504), u"OLD");
  Answer(page.Button(1506), 127);
  EnterThrough(host_, page.Button(1505), 1257, 216, u"a@example.com", 1508);
  EnterThrough(host_, page.Button(1505), 1257, 216, u"a@example.com", 1507);
  host_.ExpectDialog(1257, [&](ui::Dialog& dialog) {
    Type(dialog.Edit(216), u"a@example.com");
    Click(dialog.Button(ui::kOk));
  });
  Answer(page.Button(1505), 200);
  ASSERT_TRUE(page.sheet()->Apply());
  EXPECT_THAT(stored(), ElementsAre("192.0.2.0\\255.255.255.0|0", "none|", "ωμέγα@example.com|1", "odd@example.com|7",
                                    "a@example.com|1", "a@example.com|2"));

  ui::Page& servers = page.sheet()->Show(1259);
  EnterThrough(host_, servers.Button(1005), 19286, 1013, u"10.0.0.0/8");
  ClickHeader(servers.Rows(1003), 0);
  ASSERT_TRUE(page.sheet()->Apply());
  EXPECT_THAT(stored(), ElementsAre("none|", "ωμέγα@example.com|1", "odd@example.com|7", "a@example.com|1",
                                    "a@example.com|2", "10.0.0.0/8|0", "192.0.2.0\\255.255.255.0|0"));
  EXPECT_THAT(Stored(u"SELECT * FROM GREYLISTING WHERE UseIPAllow = -1 AND UseEmailWhitelist = -1", {u"id"}),
              ElementsAre("1"));
}

TEST_F(ChecksTest, ZonesAreAddedEditedMovedAndRemoved) {
  const auto stored = [&] {
    return Stored(u"SELECT * FROM antispam2_openrelay", {u"id", u"entry", u"enabled", u"priority"});
  };
  ui::Page& page = Open("DNS block lists", 10035);
  ui::ListControl& zones = page.Rows(1186);
  EXPECT_FALSE(Click(page.Button(1188)));
  Click(page.Button(1015));
  EXPECT_FALSE(ApplyWith(page, 533));
  for (const char16_t* zone : {u"a.test", u"b.test", u"c.test"})
    EnterThrough(host_, page.Button(1188), 10021, 216, zone);
  EXPECT_FALSE(page.Button(1187).enabled());
  Click(page.Button(1090));
  ASSERT_TRUE(page.sheet()->Apply());
  EXPECT_THAT(stored(), ElementsAre("2|a.test|1|0", "4|c.test|1|1", "3|b.test|1|2"));

  Key(zones, ui::KeyCode::kSpace);
  EXPECT_TRUE(page.modified());
  EnterThrough(host_, page.Button(1189), 10021, 216, u"d.test");
  host_.ExpectDialog(10021, [](ui::Dialog& dialog) { Click(dialog.Button(ui::kOk)); });
  Key(zones, ui::KeyCode::kF2);
  host_.Verify();
  EXPECT_THAT(Shown(zones, 2), ElementsAre("a.test|On", "d.test|Off", "b.test|On"));
  host_.ExpectDialog(10021, [](ui::Dialog& dialog) {
    Type(dialog.Edit(216), u"A.TEST");
    Click(dialog.Button(ui::kOk));
  });
  Answer(page.Button(1189), 200);
  Answer(page.Button(1190), 127);  // the row that it repeated
  EXPECT_EQ(zones.first_selected(), 0u);
  ASSERT_TRUE(page.sheet()->Apply());
  EXPECT_THAT(stored(), ElementsAre("4|d.test|0|0", "3|b.test|1|1"));

  ClickTick(zones, 1);
  EXPECT_FALSE(ApplyWith(page, 534));
}

TEST_F(ChecksTest, ZonesWrittenByHandSurviveAnApply) {
  config_->Execute(
      u"INSERT INTO antispam2_openrelay (id, entry, enabled) VALUES (NULL, 'b.test', 1), (7, 'a.test', 0)");
  ui::Page& page = Open("DNS block lists", 10035);
  Click(page.Button(1015));
  ASSERT_TRUE(page.sheet()->Apply());
  EXPECT_THAT(Stored(u"SELECT * FROM antispam2_openrelay", {u"id", u"entry", u"enabled"}),
              ElementsAre("8|b.test|1", "7|a.test|0"));
}

TEST_F(ChecksTest, AZoneWithoutAnIdStaysRemovedWhenAnotherHasRemovedIt) {
  config_->Execute(u"INSERT INTO antispam2_openrelay (entry, enabled) VALUES ('theirs.test', 1)");
  ui::Page& page = Open("DNS block lists", 10035);
  Click(page.Button(1015));
  EnterThrough(host_, page.Button(1188), 10021, 216, u"ours.test");
  config_->Execute(u"DELETE FROM antispam2_openrelay");
  ASSERT_TRUE(page.sheet()->Apply());
  EXPECT_THAT(Stored(u"SELECT * FROM antispam2_openrelay", {u"entry"}), ElementsAre("ours.test"));
}

TEST_F(ChecksTest, TwoConsolesLoseNoneOfEachOthersZones) {
  config_->Execute(u"INSERT INTO surbl (id, entry, enabled, priority) VALUES (2, 'a.test', 1, 0), (3, 'b.test', 1, 1)");
  ui::Page& page = Open("URL block lists", 22600);
  Click(page.Button(1015));
  ClickTick(page.Rows(1186), 0);
  EnterThrough(host_, page.Button(1188), 10021, 216, u"d.test");
  config_->Execute(u"INSERT INTO surbl (id, entry, enabled, priority) VALUES (4, 'c.test', 1, 2)");
  ASSERT_TRUE(page.sheet()->Apply());
  EXPECT_THAT(Stored(u"SELECT * FROM surbl", {u"id", u"entry", u"enabled", u"priority"}),
              ElementsAre("2|a.test|0|0", "3|b.test|1|1", "4|d.test|1|2", "5|c.test|1|3"));
}

TEST_F(ChecksTest, ThePerimeterNoticeFollowsTheSettingsAndNeverStopsTheSave) {
  ui::Page& page = Open("DNS block lists", 10035);
  Click(page.Button(1331));
  EXPECT_FALSE(ApplyWith(page, 22622));
  Type(page.Edit(1332), u"dynamic.test");
  EXPECT_TRUE(ApplyWith(page, 598));

  config_->Execute(u"UPDATE edt SET notperimetersmtp = 1");
  page.SetModified();
  EXPECT_TRUE(page.sheet()->Apply());

  config_->Execute(u"INSERT INTO perimetersmtpservers (ip) VALUES ('192.0.2.1'), ('192.0.2.2')");
  page.SetModified();
  EXPECT_TRUE(ApplyWith(page, 597));
  EXPECT_THAT(LastBox(), testing::EndsWith("\n192.0.2.1\n192.0.2.2"));

  config_->Execute(u"DROP TABLE perimetersmtpservers");
  page.SetModified();
  EXPECT_TRUE(page.sheet()->Apply());
}

TEST_F(ChecksTest, TheSpfSliderStoresItsLevelAndMakesAMissingRow) {
  config_->Execute(u"DELETE FROM spfmain");
  ui::Page& page = Open("SPF", 19287);
  EXPECT_EQ(page.Label(1479).text(), ui::Text(44));
  Slide(page.Slider(4178), 2);
  EXPECT_EQ(page.Label(4180).text(), ui::Text(10));
  EXPECT_TRUE(ApplyWith(page, 511));
  EXPECT_THAT(Stored(u"SELECT * FROM spfmain", {u"id", u"rejlevel"}), ElementsAre("1|2"));
  Slide(page.Slider(4178), 0);
  EXPECT_TRUE(page.sheet()->Apply());
  EXPECT_FALSE(page.Button(1090).enabled());
  EXPECT_THAT(Stored(u"SELECT * FROM spfmain", {u"id", u"rejlevel"}), ElementsAre("1|0"));

  config_->Execute(u"DELETE FROM spfmain");
  ui::Page& exceptions = Open("SPF", 19288);
  const bool trusts = exceptions.Button(1011).checked();
  Click(exceptions.Button(1009));
  EXPECT_TRUE(exceptions.sheet()->Apply());
  EXPECT_THAT(Stored(u"SELECT * FROM spfmain", {u"trustedforwarder", u"ipallow"}), ElementsAre(trusts ? "1|1" : "0|1"))
      << "as the page shows it";
}

TEST_F(ChecksTest, SpfServersSortByTheirLastNumberAndStayWhileSwitchedOff) {
  config_->Execute(u"INSERT INTO spfipwlist (entry) VALUES ('10.0.0.2'), ('::1'), ('9.0.0.3')");
  ui::Page& page = Open("SPF", 19288);
  EXPECT_FALSE(Click(page.Button(1005)));
  Click(page.Button(1009));
  EnterThrough(host_, page.Button(1005), 19286, 1013, u"10.0.0.1");
  EXPECT_THAT(Shown(page.Rows(1003)), ElementsAre("10.0.0.1", "9.0.0.3", "::1", "10.0.0.2"));
  ClickHeader(page.Rows(1003), 0);
  EXPECT_THAT(Shown(page.Rows(1003)), ElementsAre("10.0.0.1", "10.0.0.2", "9.0.0.3", "::1"));
  Click(page.Button(1009));
  EXPECT_FALSE(page.Button(1006).enabled());
  ASSERT_TRUE(page.sheet()->Apply());
  EXPECT_THAT(Stored(u"SELECT * FROM spfipwlist", {u"entry"}), testing::SizeIs(4));
}

TEST_F(ChecksTest, TheRecipientCheckSaysThatAnEmptyListDecidesNothing) {
  ui::Page& page = Open("Recipient check", 22601);
  EXPECT_TRUE(page.Item(10).visible());
  Type(page.Edit(30), u"ann@localhost");
  EXPECT_THAT(Answer(page.Button(31), 22636), HasSubstr("holds no address"));

  const com::Ptr<_Connection> users = ado::OpenFile(folder() + "/userlist.mdb");
  users->Execute(u"INSERT INTO usertable (ID, mail) VALUES ('ann', 'ann@localhost')");
  Answer(page.Button(31), 22634);
  EXPECT_FALSE(page.modified());
  Click(page.Button(11));
  EXPECT_FALSE(page.Item(10).visible());
  Type(page.Edit(12), u"0");
  EXPECT_FALSE(ApplyWith(page, 22637));
}

TEST_F(ChecksTest, WhoeverHasAMailboxAndIsNoUserIsNamedBeforeHisMailIsRefused) {
  for (const char* owner : {"ann", "Bob", "müller"})
    std::filesystem::create_directories(smtp::MailboxFolder(owner + std::string("@localhost")) + "/new");
  const com::Ptr<_Connection> users = ado::OpenFile(folder() + "/userlist.mdb");
  ui::Page& page = Open("Recipient check", 22601);
  const auto is_on = [&] { return Stored(u"SELECT * FROM recipcheck", {u"enabled"}).at(0) == "1"; };
  Click(page.Button(11));
  for (const char* unlisted : {"list of users: 3\n", "list of users: 2\n"}) {
    host_.ExpectBox(23803, 2);
    EXPECT_FALSE(page.sheet()->Apply());
    EXPECT_THAT(LastBox(), HasSubstr(unlisted));
    if (users->Execute(u"SELECT mail FROM usertable")->Eof())
      users->Execute(u"INSERT INTO usertable (mail) VALUES ('ann@localhost')");
  }
  EXPECT_FALSE(is_on());
  EXPECT_THAT(LastBox(), testing::AllOf(HasSubstr("bob@localhost"), HasSubstr("müller@localhost")));
  host_.ExpectBox(23803, 0);
  EXPECT_TRUE(page.sheet()->Apply());
  EXPECT_TRUE(is_on());
  EXPECT_EQ(users->Execute(u"SELECT count(*) AS n FROM usertable WHERE ID > ''")->Field(u"n").Number(), 3);

  // Another source of users is a new check.
  const DirectoryServer directory({.entries = DirectoryServer::User("bob", "mail: bob@localhost\n")});
  Click(page.Button(20));
  Type(page.Edit(22), u"127.0.0.1");
  Type(page.Edit(23), text::Format(u"%d", directory.port()));
  host_.ExpectBox(23804);
  EXPECT_TRUE(page.sheet()->Apply());
  EXPECT_THAT(LastBox(), testing::AllOf(HasSubstr("directory: 2\n"), HasSubstr("ann@localhost")));
  Type(page.Edit(12), u"7");
  EXPECT_TRUE(page.sheet()->Apply());
}

TEST_F(ChecksTest, TheDirectoryIsTriedWithTheValuesShown) {
  const DirectoryServer directory({.entries = DirectoryServer::User("bob", "mail: bob@localhost\n"),
                                   .settings = "access to * by users read by * auth",
                                   .certificate_name = "IP:127.0.0.1"});
  ui::Page& page = Open("Recipient check", 22601);
  Click(page.Button(20));
  EXPECT_FALSE(ApplyWith(page, 22630));
  Type(page.Edit(22), u"127.0.0.1");
  Type(page.Edit(23), text::Format(u"%d", directory.port()));
  Click(page.Button(24));
  Choose(page.Combo(26), 1);
  Type(page.Edit(27), text::FromUtf8(DirectoryServer::kReader));
  EXPECT_FALSE(ApplyWith(page, 22632));
  Type(page.Edit(28), u"Xyzzy€");
  EXPECT_FALSE(ApplyWith(page, 22901));

  Type(page.Edit(30), u"bob@localhost");
  EXPECT_THAT(Answer(page.Button(31), 22636), HasSubstr("Invalid credentials"));
  Type(page.Edit(28), text::FromUtf8(DirectoryServer::kPassword));
  Answer(page.Button(31), 22634);
  Type(page.Edit(30), u"eve@localhost");
  Answer(page.Button(31), 22635);

  ASSERT_TRUE(page.sheet()->Ok());
  EXPECT_THAT(Stored(u"SELECT * FROM ldap_settings", {u"password"}), ElementsAre(testing::Not(HasSubstr("secret"))));
  ui::Page& again = Open("Recipient check", 22601);
  EXPECT_EQ(text::ToUtf8(again.Edit(28).text()), DirectoryServer::kPassword);
  config_->Execute(u"UPDATE ldap_settings SET password = 'set elsewhere'");
  Type(again.Edit(12), u"7");
  ASSERT_TRUE(again.sheet()->Ok());
  EXPECT_THAT(Stored(u"SELECT * FROM ldap_settings", {u"password"}), ElementsAre("set elsewhere"));
}

TEST_F(ChecksTest, WithoutAnOwnListTheDirectoryIsAlwaysTheSource) {
  const DirectoryServer directory({.entries = DirectoryServer::User("bob", "mail: bob@localhost\n")});
  config_->Execute(directory.SettingsStatement());
  frame();
  g_consoleSettings.m_userMode = u"AD";
  ui::Page& page = Open("Recipient check", 22601);
  EXPECT_FALSE(page.Item(10).visible());
  EXPECT_TRUE(page.Edit(22).enabled());
  Type(page.Edit(30), u"bob@localhost");
  Answer(page.Button(31), 22634);
}

struct DnsButton {
  const char *name, *filter;
  int page, button;
  void (*switch_on)(ui::ScriptedHost&, ui::Page&);
};

void AskAZone(ui::ScriptedHost& host, ui::Page& page) {
  Click(page.Button(1015));
  EnterThrough(host, page.Button(1188), 10021, 216, u"list.test");
}
void CheckSpf(ui::ScriptedHost& host, ui::Page& page) {
  Slide(page.Slider(4178), 1);
  host.ExpectBox(511);
}
void CheckSenderDomains(ui::ScriptedHost&, ui::Page& page) {
  Click(page.Button(1044));
}

class DnsButtonTest : public ChecksTest, public testing::WithParamInterface<DnsButton> {};

TEST_P(DnsButtonTest, TriesWhatIsStoredAndNamesTheServer) {
  testing_support::DnsServer server;
  config_->Execute(u"UPDATE dns_server SET use_default = 0, name = '" + text::FromUtf8(server.address()) + u"'");
  ui::Page& page = Open(GetParam().filter, GetParam().page);
  ui::ButtonControl& test = page.Button(GetParam().button);
  EXPECT_FALSE(test.enabled());
  GetParam().switch_on(host_, page);
  EXPECT_FALSE(test.enabled());
  ASSERT_TRUE(page.sheet()->Apply());

  EXPECT_THAT(Answer(test, 545), HasSubstr(server.address()));
  for (const char* name : {"2.0.0.127.list.test", "test.list.test"}) server.Add(name, net::DnsType::kA, {"127.0.0.2"});
  server.Add("example.com", net::DnsType::kMx, {"10", "mx.example.com"});
  EXPECT_THAT(Answer(test, 544), HasSubstr(server.address()));

  testing_support::TestClock clock;
  server.SetBelow("", {{.is_silent = true}});
  ui::Loop::Post([&] { clock.Sleep(15000); });  // which only a living window gets to
  EXPECT_THAT(Answer(test, 543), HasSubstr(server.address()));
  EXPECT_THAT(ErrorLines(), ElementsAre(HasSubstr("fail"), testing::ContainsRegex("timeout|timed out")));
  EXPECT_FALSE(page.modified());
}

const DnsButton kDnsButtons[] = {{"Servers", "DNS block lists", 10035, 1192, AskAZone},
                                 {"Links", "URL block lists", 22600, 1214, AskAZone},
                                 {"Spf", "SPF", 19287, 1090, CheckSpf},
                                 {"SenderDomains", "Header checks", 10046, 1192, CheckSenderDomains}};
INSTANTIATE_TEST_SUITE_P(Pages, DnsButtonTest, testing::ValuesIn(kDnsButtons),
                         [](const auto& row) { return row.param.name; });

}  // namespace
}  // namespace console
