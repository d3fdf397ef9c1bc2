// What the mail server has taken from a logged-in user or from the own network, in both set-ups of docs/mail-server.md:
// no filter judges it, and everything else works for it.
#include <gmock/gmock.h>

#include <filesystem>

#include "platform/testing/dns_server.h"
#include "platform/testing/files.h"
#include "platform/testing/mail_server.h"
#include "platform/text/convert.h"
#include "tests/served_suite.h"

namespace {

using suite_testing::IsTagged;
using suite_testing::Letter;
using suite_testing::Service;
using testing::HasSubstr;
using testing::StartsWith;
using testing_support::MailServer;

enum Position { kInFront, kBehind };  // where Quillon stands, seen from the mail server

// Its tests run in both positions. In front, the service sees the sender's address on the
// connection; behind, it has to take it from the Received line that the mail server wrote.
class OwnUsersTest : public testing::TestWithParam<Position> {
 protected:
  OwnUsersTest() {
    Service::Set(u"MailServer", u"smtp://" + text::FromUtf8(mail_server_.address()));
    Service::Set(u"NextHop", u"smtp://" + text::FromUtf8(next_hop_.address()));
    Service::Set(u"RelayNetworks", u"127.0.0.1, 127.0.0.3, 127.0.7.0/24");
    names_.Add("example.com", net::DnsType::kTxt, {"v=spf1 -all"});
    // All of this has to be written before Start. The filters switched on here would catch a
    // stranger who uses bob's address, so an untouched mail shows that the allowed networks count.
    const std::u16string first_statements[] = {
        u"UPDATE dns_server SET use_default = 0, name = '" + text::FromUtf8(names_.address()) + u"'",
        u"INSERT INTO DOMAIN_LIST (entry) VALUES ('example.com')",
        u"UPDATE spfmain SET rejlevel = 1",
        u"UPDATE antispam2 SET enable_encodedip = 1",
        u"INSERT INTO ipallow (ip, mask) VALUES ('127.0.0.3/32', ''), ('127.0.7.0/24', '')",
        GetParam() == kInFront ? u"UPDATE edt SET ipallow = 1, greylist = 1"
                               : u"UPDATE edt SET ipallow = 1, notperimetersmtp = 1",
        u"INSERT INTO ls_settings (listname, domain) VALUES ('news', 'example.com')",
        u"INSERT INTO disclaimers (object_id, html_disclaimer) VALUES ('example.com', 'Our address')",
        u"INSERT INTO dirrobot_users VALUES ('bob', 1, 1, 1, 1)",
        u"UPDATE dirrobot_config SET enable = 1, passwd = 'Xyzzy'",
        u"UPDATE autoallowplugin SET max_cachesize = 0"};
    for (const std::u16string& statement : first_statements) suite_.Configure(statement);
    if (GetParam() == kBehind) suite_.Configure(u"INSERT INTO perimetersmtpservers (ip) VALUES ('127.0.0.1')");
    suite_.Connect("userlist.mdb")->Execute(u"INSERT INTO usertable VALUES ('bob', 'bob@example.com')");
    std::filesystem::create_directories(lists_);
    suite_.Start();
  }

  // From bob's address, with a link to which header checking objects. SPF allows him no server.
  static Letter LetterTo(const std::string& to, const std::string& client, const std::string& origin) {
    Letter letter = {.from = "bob@example.com", .to = to, .client = client};
    letter.fields = "User-Agent: Mozilla Thunderbird\r\nContent-Type: text/html\r\n";
    if (!origin.empty()) {
      letter.fields +=
          "Received: from pc (unknown [" + origin + "]) by mail.example.com (Postfix) with ESMTPSA id 1\r\n";
    }
    letter.body = "<a href='http://3232235777/'>See you on Monday.</a>\r\n";
    return letter;
  }
  static Letter OfUser(const std::string& to) { return LetterTo(to, "127.0.0.3", "203.0.113.5"); }
  // Postfix has written where a mail came from, if it has met the sender.
  static Letter From(const std::string& address) {
    return GetParam() == kInFront ? LetterTo("boss@example.com", address, "")
                                  : LetterTo("boss@example.com", "127.0.0.1", address);
  }
  // Gives the next mail not yet asked for: the first call for a server waits for one mail and
  // returns element 0, the second waits for two and returns element 1. A test must therefore ask
  // for the mails it causes there in order, leaving none out.
  std::string MailAt(const MailServer& server) const {
    const size_t count = ++arrived_[&server];
    EXPECT_TRUE(suite_.Within([&] { return server.mails().size() >= count; })) << suite_.service().Output();
    return server.mails().size() < count ? "" : server.mails()[count - 1].text;
  }

  testing_support::DnsServer names_;
  MailServer mail_server_, next_hop_;
  suite_testing::ServedSuite suite_;
  // Declared after suite_, whose folder it uses. The servers stand before suite_, so they outlive
  // it.
  const std::string lists_ = suite_.folder() + "/listsvc/Incoming";
  mutable std::map<const MailServer*, size_t> arrived_;
};

TEST_P(OwnUsersTest, AreNotJudgedAsStrangers) {
  const std::string answer = suite_.Send(From("127.0.9.9"));
  EXPECT_THAT(answer, StartsWith(GetParam() == kInFront ? "451" : "250"));
  if (GetParam() == kBehind) {
    EXPECT_TRUE(IsTagged(MailAt(mail_server_)));
    suite_.WaitFor("scanned after it was accepted, as sent by 127.0.9.9: tagged by");
    // The "IPv6:" belongs to the syntax of the Received line and has to be gone from the address
    // in the message below.
    suite_.Send(From("IPv6:2001:db8:0:1::8"));
    EXPECT_TRUE(IsTagged(MailAt(mail_server_)));
    suite_.WaitFor("scanned after it was accepted, as sent by 2001:db8:0:1::8: tagged by");
  } else {
    EXPECT_THAT(suite_.service().Output(), testing::Not(HasSubstr("as sent by")));
  }

  for (const Letter& letter : {OfUser("boss@example.com"), From("127.0.7.7")}) {
    EXPECT_THAT(suite_.Send(letter), StartsWith("250"));
    EXPECT_THAT(MailAt(mail_server_), testing::EndsWith("\r\n" + letter.Text()));
  }

  EXPECT_THAT(suite_.Send(OfUser("friend@far.example")), StartsWith("250"));
  const std::string sent = MailAt(next_hop_);
  EXPECT_FALSE(IsTagged(sent));
  EXPECT_THAT(sent, HasSubstr("Our address"));
  // Not Eof means that a row was found: writing to the friend has entered his address.
  EXPECT_FALSE(
      suite_.Connect("autoallow.mdb")->Execute(u"SELECT id FROM autoallow WHERE entry = 'friend@far.example'")->Eof());

  EXPECT_THAT(suite_.Send(OfUser("news@example.com")), StartsWith("250"));
  EXPECT_TRUE(suite_.Within([&] { return !testing_support::FilesIn(lists_).empty(); })) << suite_.service().Output();

  // The html type and the Received line go, leaving a plain body with the password set in the
  // constructor.
  Letter command = OfUser("robot@quillon.invalid");
  command.fields = "";
  command.body = "PASSWORD: Xyzzy;\r\nADDBLIST: eve@example.net\r\n";
  EXPECT_THAT(suite_.Send(command), StartsWith("250"));
  suite_.WaitFor(": taken as a command");
}

// Postfix in front would have to return what is refused here.
TEST_P(OwnUsersTest, UnknownNamesAreRefusedWhereSendersAreMet) {
  // In front, the mail server's refusal of the name reaches the sender as 550; behind, the same
  // letter is accepted with 250.
  mail_server_.Set("RCPT TO:<nobody", "550 5.1.1 No such user");
  const std::string answer = suite_.Send(LetterTo("nobody@example.com", "127.0.0.1", "127.0.9.9"));
  EXPECT_THAT(answer, StartsWith(GetParam() == kInFront ? "550 5.1.1" : "250"));
}
INSTANTIATE_TEST_SUITE_P(ServedSuite, OwnUsersTest, testing::Values(kInFront, kBehind));

}  // namespace
