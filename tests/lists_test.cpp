// The allow and block lists in a new installation, from a mail client to the mailbox.
#include <gmock/gmock.h>

#include <filesystem>

#include "platform/testing/dns_server.h"
#include "platform/testing/files.h"
#include "platform/testing/mail_server.h"
#include "platform/testing/smtp_client.h"
#include "platform/text/convert.h"
#include "tests/served_suite.h"

namespace {

using namespace suite_testing;
using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

// Sends letters through a new installation and checks which lists let them pass, tag them or keep
// them. A DNS server and a next hop of the test's own stand in for the outside world. List and
// Configure write settings, most tests then start the service, and Deliver returns a mail as it
// reached the mailbox. WriteTo sends mail out, from which the service learns whom local users
// write to; IsLearnt looks for such an address in autoallow.mdb.
class ListsTest : public testing::Test {
 protected:
  // All domains vouch for one server.
  ListsTest() {
    Service::Set(u"NextHop", u"smtp://" + text::FromUtf8(next_hop_.address()));
    names_.SetBelow("", {{.records = {{"x", net::DnsType::kTxt, 60, {"v=spf1 ip4:127.0.0.1 -all"}}}}});
    suite_.Configure(u"UPDATE dns_server SET name = '" + text::FromUtf8(names_.address()) + u"'");
  }

  void List(const std::u16string& table, const std::u16string& entry) const {
    // The entry becomes part of an SQL literal, so an apostrophe in it has to be doubled, as in
    // o''neil.
    suite_.Configure(u"INSERT INTO antispam2_" + table + u" (entry, type) VALUES ('" + entry + u"', 5)");
  }
  void ExpectUntouched(const Letter& letter) const {
    // Fields may be added above the letter, but nothing may be changed in it or added below. The
    // line break makes the match begin at the start of a line.
    EXPECT_THAT(suite_.Deliver(letter), EndsWith("\r\n" + letter.Text()));
  }
  // As a local user, until the next hop has it.
  void WriteTo(const std::string& address) const {
    const size_t before = next_hop_.mails().size();
    const Letter letter = {.from = "bob@localhost", .to = address, .fields = "User-Agent: Mozilla Thunderbird\r\n"};
    EXPECT_THAT(suite_.Send(letter), StartsWith("250"));
    // The next hop keeps earlier mails, so only a growing number shows that this one has arrived.
    EXPECT_TRUE(suite_.Within([&] { return next_hop_.mails().size() > before; })) << suite_.service().Output();
  }
  bool IsLearnt(const std::u16string& address) const {
    // Reads the file itself, so an address that is still in the service's cache does not count.
    return !suite_.Connect("autoallow.mdb")
                ->Execute(u"SELECT id FROM autoallow WHERE entry = '" + address + u"'")
                ->Eof();
  }

  // Header checking objects to the link.
  static Letter Suspect(Letter letter = {}) {
    // Replaces fields and body, so a caller chooses only the rest, such as sender and client.
    letter.fields = "Content-Type: text/html\r\n";
    letter.body = "<a href='http://3232235777/'>See you on Monday.</a>\r\n";
    return letter;
  }
  static Letter Bounce(const std::string& postmaster, const std::string& returned) {
    // The empty envelope sender is that of a delivery report; the postmaster shows up only in the
    // From field.
    return {.from = postmaster,
            .subject = "Undelivered Mail Returned to Sender",
            .fields = "Content-Type: multipart/report; report-type=delivery-status; boundary=b\r\n",
            .body =
                "--b\r\n\r\nYour mail could not be delivered.\r\n--b\r\nContent-Type: message/delivery-status\r\n\r\n"
                "Reporting-MTA: dns; mx.example\r\n\r\nAction: failed\r\nStatus: 5.1.1\r\n\r\n"
                "--b\r\nContent-Type: message/rfc822\r\n\r\n" +
                returned + "\r\n--b--\r\n",
            .sender = ""};
  }

  // Both servers are declared before the suite and so are destroyed after it.
  testing_support::DnsServer names_;
  testing_support::MailServer next_hop_;
  ServedSuite suite_;
};

TEST_F(ListsTest, NothingChangesByItself) {
  suite_.Start();
  ExpectUntouched({});
  ExpectUntouched(Bounce("daemon@example.org", Letter{.from = "bob@localhost", .to = "eve@example.org"}.Text()));
}

TEST_F(ListsTest, ListedSendersAreBlocked) {
  suite_.Start();
  ExpectUntouched({.from = "eve@example.net"});
  List(u"blacklist", u"o''neil@example.org");
  EXPECT_TRUE(IsTagged(suite_.Deliver({.from = "o'neil@example.org"})));

  List(u"blacklist", u"*@example.net");
  // This sender was let through before the entry existed, and that answer holds until the Refresh.
  // The one above had not been seen yet and is caught at once.
  ExpectUntouched({.from = "eve@example.net"});
  suite_.Refresh();
  EXPECT_TRUE(IsTagged(suite_.Deliver({.from = "eve@example.net"})));
  EXPECT_THAT(suite_.Scan({.from = "eve@example.net"}), HasSubstr("by Blacklist (The sender is on the blacklist)"));

  suite_.Configure(u"UPDATE actions SET actionsflag = 0x800 WHERE stringid = 'blacklist'");
  suite_.Refresh();
  // Sent with Send, as a quarantined mail does not get to the mailbox.
  suite_.Send({.from = "eve@example.net", .subject = "For the quarantine"});
  suite_.WaitFor("quarantined by Blacklist");
  EXPECT_THAT(suite_.Run({"quillon-quarantine"}), HasSubstr("For the quarantine"));
}

TEST_F(ListsTest, WelcomeMailPassesAllFilters) {
  suite_.Configure(u"UPDATE antispam2 SET enable_encodedip = 1");
  List(u"blacklist", u"friend@example.org");
  suite_.Start();
  EXPECT_TRUE(IsTagged(suite_.Deliver(Suspect())));
  List(u"whitelist", u"friend@example.org");
  // This sender is on both lists and the link is suspect too: the whitelist outweighs both.
  ExpectUntouched(Suspect({.from = "friend@example.org"}));

  suite_.Configure(u"INSERT INTO ipallow (ip, mask) VALUES ('127.0.1.0', '255.255.255.0')");
  suite_.Configure(u"UPDATE edt SET ipallow = 1");
  suite_.Refresh();
  ExpectUntouched(Suspect({.client = "127.0.1.7"}));
  EXPECT_TRUE(IsTagged(suite_.Deliver(Suspect({.client = "127.0.2.7"}))));
}

TEST_F(ListsTest, AnAllowedAddressIsNotGreylisted) {
  suite_.Configure(u"INSERT INTO ipallow (ip, mask) VALUES ('127.0.1.7/32', NULL)");
  suite_.Configure(u"UPDATE edt SET ipallow = 1, greylist = 1");
  suite_.Configure(u"UPDATE GREYLISTING SET UseIPAllow = 0");
  suite_.Start();
  EXPECT_THAT(suite_.Send({.client = "127.0.1.8"}), StartsWith("451"));
  ExpectUntouched({.client = "127.0.1.7"});
}

TEST_F(ListsTest, OnlyWhoAnswersOwnMailIsWelcome) {
  // Without room in the cache, a learnt address does not wait there to be saved.
  suite_.Configure(u"UPDATE autoallowplugin SET max_cachesize = 0");
  List(u"blacklist", u"*.example");
  suite_.Start();
  // A scan by command is no sending, so it must not make the recipient welcome.
  suite_.Scan({.from = "bob@localhost", .to = "pat@partner.example"});  // which nobody has sent
  EXPECT_TRUE(IsTagged(suite_.Deliver({.from = "pat@partner.example"})));
  WriteTo("pat@partner.example");
  ExpectUntouched({.from = "pat@partner.example"});
  EXPECT_TRUE(IsTagged(suite_.Deliver({.from = "pat@partner.example", .client = "127.0.0.2"})));
  // Even a report that returns a mail bob really sent does not make its unknown postmaster
  // welcome.
  EXPECT_TRUE(IsTagged(suite_.Deliver(Bounce("daemon@provider.example", next_hop_.mails()[0].text))));
}

TEST_F(ListsTest, WhatIsStillInTheCacheIsSavedAtTheEnd) {
  suite_.Configure(u"UPDATE autoallowplugin SET max_cacheelapsed = 3600000");
  suite_.Start();
  WriteTo("pat@partner.example");
  // Shows that the address was only in the cache, so that it must be the stop that saves it.
  EXPECT_FALSE(IsLearnt(u"pat@partner.example"));
  suite_.Stop();
  EXPECT_TRUE(IsLearnt(u"pat@partner.example"));
}

TEST_F(ListsTest, OnlyStrangersAreNewSenders) {
  suite_.Configure(u"UPDATE edt SET firstsender = 1, firstsender_mimeexceptions = 1");
  suite_.Configure(u"UPDATE actions SET actionsflag = 0x20, tagtext = 'SPAM' WHERE stringid = 'firstsender'");
  suite_.Configure(u"INSERT INTO firstsender_mimeexceptionlist VALUES (1, 'sales@localhost')");
  suite_.Configure(u"UPDATE autoallowplugin SET max_cachesize = 0");
  suite_.Configure(u"INSERT INTO ls_settings (listname, domain) VALUES ('news', 'localhost')");
  List(u"whitelist", u"friend@example.org");
  suite_.Start();
  EXPECT_TRUE(IsTagged(suite_.Deliver({.from = "pat@partner.example"})));
  ExpectUntouched({.from = "pat@partner.example", .to = "sales@localhost"});
  WriteTo("pat@partner.example");
  // Mail that leaves is not tagged, although bob is new as a sender too.
  EXPECT_FALSE(IsTagged(next_hop_.mails()[0].text));
  ExpectUntouched({.from = "pat@partner.example"});

  const std::string incoming = sys::JoinPath(suite_.folder(), "listsvc/Incoming");
  std::filesystem::create_directories(incoming);  // as the list server does
  suite_.Send({.from = "friend@example.org", .to = "news@localhost"});
  EXPECT_TRUE(suite_.Within([&] { return testing_support::FilesIn(incoming, "*.emx").size() == 1; }))
      << suite_.service().Output();
}

// What becomes of autoallow.mdb, and what the logs say of it.
struct Mishap {
  const char* content;  // null removes the file
  const char* reason;
  friend void PrintTo(const Mishap& mishap, std::ostream* out) { *out << (mishap.content ? "damaged" : "missing"); }
};
class LostDatabaseTest : public ListsTest, public testing::WithParamInterface<Mishap> {};

TEST_P(LostDatabaseTest, CostsNoMail) {
  const std::string file = sys::JoinPath(suite_.folder(), "autoallow.mdb");
  // Done before the start, so that the service meets the database in this state from the
  // beginning.
  GetParam().content ? sys::ReplaceFile(file, GetParam().content) : sys::DeleteFile(file);
  List(u"blacklist", u"eve@example.net");
  suite_.LogAll();
  suite_.Start();
  ExpectUntouched({});
  WriteTo("pat@partner.example");
  EXPECT_TRUE(IsTagged(suite_.Deliver({.from = "eve@example.net"})));
  for (const char* log : {"autoallow", "ase_whitelist"}) EXPECT_THAT(suite_.Log(log), HasSubstr(GetParam().reason));
}
INSTANTIATE_TEST_SUITE_P(ListsTest, LostDatabaseTest,
                         testing::Values(Mishap{nullptr, "there is no such file"},
                                         Mishap{"This was a database once.", "file is not a database"}));

TEST_F(ListsTest, ALockedDatabaseCostsNeitherMailNorCounts) {
  suite_.Configure(u"UPDATE autoallowplugin SET max_cachesize = 0, max_cacheelapsed = 0");
  List(u"blacklist", u"eve@example.net");
  suite_.LogAll();
  suite_.Start();
  ExpectUntouched({});
  {
    const auto holder = suite_.Connect("autoallow.mdb");
    holder->Execute(u"BEGIN EXCLUSIVE");
    // Learnt while the database is locked, so it cannot be saved yet; the mail has to leave all
    // the same.
    WriteTo("pat@partner.example");
    ExpectUntouched({});
    EXPECT_TRUE(IsTagged(suite_.Deliver({.from = "eve@example.net"})));
    EXPECT_THAT(suite_.Log("autoallow"), HasSubstr("database is locked"));
  }
  // Each try sends another mail and so gives a new occasion to save. What counts is pat, whose
  // address came up during the lock.
  EXPECT_TRUE(suite_.Within([&] { return WriteTo("sam@partner.example"), IsLearnt(u"pat@partner.example"); }));
}

// Each of some twenty readers of the settings would wait five seconds for them.
TEST_F(ListsTest, LockedSettingsHoldAMailUpOnlyOnceAndTheirChangeIsNotForgotten) {
  suite_.Start();
  // Gets the settings read once before they are locked.
  ExpectUntouched({});
  List(u"blacklist", u"eve@example.net");
  suite_.Configure(u"UPDATE actions SET tagtext = 'LISTED'");
  {
    const auto holder = suite_.Connect();
    holder->Execute(u"BEGIN EXCLUSIVE");
    // Asks for the new settings at a time when they cannot be read. The mail below must still be
    // judged, and the request must take effect once the lock is gone.
    suite_.Refresh();
    EXPECT_TRUE(IsTagged(suite_.Deliver({.from = "", .sender = "ann@example.com"})));
  }
  EXPECT_THAT(suite_.Deliver({.from = "eve@example.net"}), HasSubstr("Subject: [LISTED]"));
}

TEST_F(ListsTest, ACrowdOfRecipientsHidesNoSender) {
  List(u"blacklist", u"eve@example.net");
  suite_.Start();
  Letter letter = {.from = "eve@example.net"};
  // Makes a To field of about 6.8 million bytes, one address to a line. The envelope below names
  // bob alone, which is why the mail is not sent with Deliver.
  for (int i = 0; i < 300'000; ++i) letter.to += ",\r\n a" + std::to_string(i) + "@example.org";
  testing_support::SmtpClient(suite_.service().address()).SendMail(letter.from, {"bob@localhost"}, letter.Text());
  EXPECT_TRUE(IsTagged(suite_.Receive("bob@localhost")));
  suite_.WaitFor("tagged by Blacklist");
}

}  // namespace
