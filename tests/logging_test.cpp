// What ./quillon serve records of real mail, in a file and on a server, as docs/logging.md tells.
#include <gmock/gmock.h>

#include <filesystem>

#include "datalog/testing/log_scene.h"
#include "modules/tokengen/tokengen.h"
#include "outside/spamcore/testing/training.h"
#include "platform/com/stream.h"
#include "platform/testing/dns_server.h"
#include "platform/testing/mail_server.h"
#include "platform/testing/smtp_client.h"
#include "tests/served_suite.h"

namespace {

using namespace datalog_testing;
using namespace std::chrono_literals;
using suite_testing::Letter;
using suite_testing::Service;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;
using testing_support::DatabaseServer;

// Sends mail through a running service and then reads the tables it has filled. Records are looked
// for in reports.mdb until a test calls UseServer; from then on Database opens the server instead,
// so the same row checks work for both.
class LoggingTest : public testing::Test, protected suite_testing::ServedSuite {
 protected:
  LoggingTest() { InstanceKey().SetNumber(u"Interval", 1); }

  com::Ptr<_Connection> Database() const {
    if (!server_) return OpenFile(DataFile("reports.mdb"));
    com::Ptr<_Connection> connection = ado::NewConnection({.command_timeout = 1min});
    connection->Open(server_->ConnectionString());
    return connection;
  }
  // Turns a database error into its text instead of letting it end the test. A table or server
  // that is not there yet then gives a string unlike the wanted rows, and the poll in ExpectRows
  // goes on.
  std::string Rows(const std::string& columns, const std::string& from) const {
    try {
      return RowsOf(Database(), columns, from);
    } catch (const _com_error& error) {
      return text::ToUtf8(error.Description());
    }
  }
  // Polls because rows arrive some time after the mail, then asks again so that a failure prints
  // what was there. Commas part the columns and a semicolon ends each row, as in
  // "1,bob@localhost,Spam;".
  void ExpectRows(const std::string& columns, const std::string& from, const std::string& rows) const {
    Within([&] { return Rows(columns, from) == rows; });
    EXPECT_EQ(Rows(columns, from), rows) << service().Output() << Log("dataloglog1") << Log("datalogmanage1");
  }

  // A second call keeps the running server and its rows and hands on the password alone, so a test
  // can go from a right password to a wrong one and back.
  void UseServer(const std::string& password) {
    if (!server_) server_.emplace();
    KeepRecordsOn(*server_, password);
  }
  static bool TransferLogSays(const char* words) {
    return Within([&] { return Log("datalogmanage1").find(words) != std::string::npos; });
  }
  static std::string AllLogs() {
    std::string logs;
    for (const std::string& log : testing_support::FilesIn(sys::LogFolder())) logs += log;
    return logs;
  }

  std::optional<DatabaseServer> server_;
};

TEST_F(LoggingTest, EachRecipientCountsOnce) {
  testing_support::MailServer next_hop;
  next_hop.Set(".", "451 4.3.0 Later");
  Service::Set(u"NextHop", u"smtp://" + text::FromUtf8(next_hop.address()));
  Configure(u"INSERT INTO antispam2_blacklist (entry, type) VALUES ('eve@example.net', 5)");
  Configure(u"INSERT INTO antispam2_whitelist (entry, type) VALUES ('friend@example.org', 5)");
  Start();
  const Letter clean = {.from = "Ann@Example.com", .to = "BOB@localhost", .subject = "Re: Lunch"};
  Send(clean);
  Send({.from = "friend@example.org", .subject = "Allowed"});
  Send({.from = "eve@example.net", .subject = "Spam"});
  // An empty envelope sender, as bounces have, is expected as a single space in mfrom.
  Send({.subject = "Bounce", .sender = ""});
  testing_support::SmtpClient(service().address())
      .SendMail("bob@localhost", {"cy@localhost", "Dee@example.org"}, Letter{.subject = "Both"}.Text());
  WaitFor("Later");
  ExpectRows("mfrom,mto,clean_subject", "log_in ORDER BY clean_subject",
             "friend@example.org,bob@localhost,allowed;bob@localhost,cy@localhost,both; ,bob@localhost,bounce;"
             "ann@example.com,bob@localhost,lunch;");
  Stop();
  next_hop.Set(".", "250 Taken");
  Start();
  EXPECT_TRUE(Within([&] { return next_hop.mails().size() == 1; })) << service().Output();
  Send({.subject = "Zero"});
  ExpectRows("full_subject", "log_in WHERE mfrom = 'ann@example.com' ORDER BY clean_subject", "Re: Lunch;Zero;");
  ExpectRows("mto,domains", "log_out", "dee@example.org,example.org;");
  ExpectRows("module_id,mto,subject", "log_as", "1,bob@localhost,Spam;");
  EXPECT_EQ(CountOf(Database(), "log_in"), 5);
  // Dates are in days, and times 86400 they must be whole seconds to within 0.0001. A time half a
  // second past noon would leave a remainder of 0.5 and be counted.
  EXPECT_EQ(CountOf(Database(), "log_in WHERE abs(date * 86400 - round(date * 86400)) > 0.0001"), 0);
  EXPECT_GE(Database()->Execute(u"SELECT size FROM log_in WHERE clean_subject = 'lunch'")->Field(u"size").Number(),
            LONG(clean.Text().size()));
  Stop();
  EXPECT_THAT(AllLogs(), Not(HasSubstr(",\"error")));
}

TEST_F(LoggingTest, HostileMailAndItsAttachmentsAreRecorded) {
  const std::string name = "\xFF'\t" + std::string(900, 'n');
  Start();
  // The encoded subject holds a NUL, CR, LF, a tab, a backslash and both quotes. The NUL is
  // expected to be dropped and the others to reach the table unchanged.
  Deliver({.subject = "=?utf-8?q?a=00=0D=0A=09=5C'=22?=",
           .fields = "Content-Type: multipart/mixed; boundary=b\r\n",
           .body = "--b\r\n\r\nText\r\n--b\r\nContent-Type: image/png; name=a.png\r\nContent-Transfer-Encoding: base64"
                   "\r\n\r\nAAAA\r\nAAAA\r\n--b\r\nContent-Disposition: attachment; filename=\"" +
                   name + "\"\r\n\r\n12345\r\n--b--\r\n"});
  Deliver({.fields = "Content-Type: text/plain; name=only.txt\r\n", .body = "123\r\n"});
  // Sizes are those of the encoded text: the two lines AAAA with the CRLF between them are 4 + 2 +
  // 4 = 10, not the 6 bytes they decode to. "12345" is 5, and so is "123" with its CRLF. attid
  // starts again at 0 in the second mail.
  ExpectRows("attsize,attid", "log_in_att ORDER BY id, attid", "10,0;5,1;5,0;");
  ExpectRows("full_subject,attach_count", "log_in ORDER BY id", "a\r\n\t\\'\",2;Our meeting,1;");
  EXPECT_EQ(CountOf(Database(), "log_in_att WHERE filename = 'a.png' OR length(filename) = 254"), 2);
}

TEST_F(LoggingTest, OneSwitchEndsAllRecording) {
  Configure(u"INSERT INTO antispam2_blacklist (entry, type) VALUES ('eve@example.net', 5)");
  Key(u"Config").SetNumber(u"ASDATALOG_LogDisable", 1);
  Start();
  Deliver({.subject = "Off"});
  Deliver({.from = "eve@example.net"});
  Key(u"Config").SetNumber(u"ASDATALOG_LogDisable", 0);
  Refresh();
  Deliver({.subject = "On"});
  ExpectRows("full_subject", "log_in", "On;");
  EXPECT_EQ(CountOf(Database(), "log_as"), 0);
}

// Token texts of a hundred mails.
std::vector<std::string> Lessons(std::string (*make)(int)) {
  CTokengen generator;
  com::Check(generator.Init());
  std::vector<std::string> texts;
  for (int number = 0; number < 100; ++number) {
    char* tokens = nullptr;
    ULONG length = 0;
    const auto mail = com::NewMemoryStream(Letter{.body = make(number) + "\r\n"}.Text());
    com::Check(generator.Generate(mail.get(), &tokens, &length, StreamOption::kStream, true));
    // Copies the tokens, because the buffer goes back to the generator on the next line.
    texts.push_back(tokens);
    generator.FreeBuffer(tokens, length);
  }
  generator.UnInit();
  return texts;
}

TEST_F(LoggingTest, EachFiltersHitGivesItsRow) {
  testing_support::DnsServer names;
  names.Add("forged.example", net::DnsType::kTxt, {"v=spf1 -all"});
  names.Add("66.2.0.192.servers.test", net::DnsType::kA, {"127.0.0.2"});
  names.Add("bad.com.links.test", net::DnsType::kA, {"127.0.0.2"});
  Configure(u"UPDATE dns_server SET use_default = 0, name = '" + text::FromUtf8(names.address()) + u"'");
  Connect()->ExecuteNative(
      "INSERT INTO antispam2_blacklist (entry, type) VALUES ('eve@example.net', 5);"
      "UPDATE antispam SET chkemail = 1; UPDATE spfmain SET rejlevel = 1;"
      "UPDATE antispam2 SET checkopenrelay = 1, enable_encodedip = 1;"
      "INSERT INTO antispam2_openrelay (entry, enabled) VALUES ('servers.test', 1);"
      "INSERT INTO surbl (entry, enabled) VALUES ('links.test', 1); INSERT INTO phishing_keywords VALUES ('MyBank');"
      "INSERT INTO perimetersmtpservers (ip) VALUES ('127.0.0.1');"
      "UPDATE edt SET notperimetersmtp = 1, surbl = 1, phishcheck = 1, phishing_keywords = 1, spamscore = 1, "
      "firstsender = 1");
  sys::ReplaceFile(DataFile("words"), "forbidden\n");
  ServedSuite::Run({"quillon-keywords", "body", DataFile("words")});
  Start();
  const auto from = [](const std::string& ip) {
    return "Received: from mx.example.com ([" + ip + "]) by localhost\r\n";
  };
  const std::pair<int, Letter> hits[] = {
      {1, {.from = "eve@example.net"}},
      {2, {.fields = "Content-Type: text/html\r\n", .body = "<a href='http://3232235777/'>Monday</a>\r\n"}},
      {3, {.body = "It is forbidden.\r\n"}},
      {5, {.fields = from("192.0.2.66")}},
      {6, {.from = "ann@forged.example", .fields = from("192.0.2.1")}},
      {8, {.body = "http://www.bad.com/\r\n"}},
      {9, {}},
      {10,
       {.from = "MyBank Service <ann@example.com>",
        .body = "http://example.net/mybank\r\n",
        .sender = "ann@example.com"}},
      {11,
       {.subject = "LOWEST RATES EVER!",
        .body = "Dear homeowner, refinance now! Bad credit is no problem. Fill out the form for a free quote.\r\n"
                "To be removed from our mailings, reply with REMOVE.\r\n"}},
  };
  std::string modules;
  // Copies each pair, since the recipient is set here. An address such as user3@localhost ties the
  // row of module 3 to the letter that caused it.
  for (auto [module, letter] : hits) {
    letter.to = "user" + std::to_string(module) + "@localhost";
    Send(letter);
    modules += std::to_string(module) + "," + letter.to + ";";
  }
  ExpectRows("module_id,mto", "log_as ORDER BY module_id", modules);
  ExpectRows("mto", "log_in", "user9@localhost;");

  const spamcore_testing::Files files;
  spamcore_testing::Teach(files.spam, Lessons(spamcore_testing::SpamText));
  spamcore_testing::Teach(files.good, Lessons(spamcore_testing::GoodText));
  Configure(u"UPDATE antispam2_spamfilter SET enable = 1, merge_interval = 1000");
  Configure(u"UPDATE edt SET spamscore = 0, firstsender = 0");
  Refresh();
  // Every try sends another mail, until the taught words take effect. Lessons used the numbers 0
  // to 99, so 1000 is outside what was taught.
  EXPECT_TRUE(
      Within([&] { return suite_testing::IsTagged(Deliver({.body = spamcore_testing::SpamText(1000) + "\r\n"})); }));
  Connect("userlist.mdb")->Execute(u"INSERT INTO usertable VALUES ('bob', 'bob@localhost')");
  Configure(u"UPDATE recipcheck SET enabled = 1");
  Refresh();
  EXPECT_TRUE(suite_testing::IsTagged(Deliver({.to = "nobody@localhost"})));  // a refusal by name gives no row
  // Greylisting comes last because it answers mail with 451, and the steps before need theirs
  // accepted.
  Configure(u"UPDATE edt SET greylist = 1");
  Refresh();
  EXPECT_THAT(Send({.client = "127.0.1.8"}), StartsWith("451"));
  ExpectRows("module_id", "(SELECT DISTINCT module_id FROM log_as WHERE module_id IN (4, 7, 12)) ORDER BY 1",
             "4;7;12;");
  EXPECT_THAT(Log("dataloglog1"), Not(HasSubstr(",\"error")));
}

TEST_F(LoggingTest, MailFlowsAndRecordsWaitWhileTheServerIsAway) {
  LogAll();
  Start();
  Deliver({.subject = "0"});
  ExpectRows("full_subject", "log_in", "0;");
  UseServer(DatabaseServer::kPassword);
  // An empty result differs from the error text of a missing table, so this waits until the server
  // has its tables.
  ExpectRows("id", "log_as", "");
  Deliver({.subject = "1"});
  ExpectRows("full_subject", "log_in", "1;");

  server_->Stop();
  Deliver({.subject = "2"});
  EXPECT_TRUE(TransferLogSays("Connection refused"));
  // The wrong password is set before the server starts again; otherwise the waiting "2" could go
  // through and no login would fail.
  UseServer("a wrong word");
  server_->Start();
  Deliver({.subject = "3"});
  EXPECT_TRUE(TransferLogSays("password authentication failed"));

  // A frozen server can leave a transfer waiting, where the stopped one refused the connection.
  // Stop must still end the service in time.
  server_->Freeze();
  UseServer(DatabaseServer::kPassword);
  Deliver({.subject = "4"});
  std::this_thread::sleep_for(1500ms);  // no harm if the attendant has not begun to wait by then
  Deliver({.subject = "5"});
  Stop();
  EXPECT_THAT(service().Output(), Not(HasSubstr("has not stopped in time")));

  server_->Thaw();
  Start();
  ExpectRows("full_subject", "log_in ORDER BY full_subject", "1;2;3;4;5;");
  EXPECT_THAT(AllLogs(), Not(testing::AnyOf(HasSubstr("a;secret"), HasSubstr("wrong word"))));
}

TEST_F(LoggingTest, TheJournalNamesMailThatNoCacheTakes) {
  Start();
  {
    // BEGIN IMMEDIATE takes SQLite's write lock on both caches. It has to be held until the
    // journal line has come, and goes with the connections at the end of the block, so that "Kept"
    // can be recorded.
    const com::Ptr<_Connection> caches[] = {OpenFile(DataFile("cache1.chc")), OpenFile(DataFile("cache2.chc"))};
    for (const auto& cache : caches) cache->ExecuteNative("BEGIN IMMEDIATE");
    Deliver({.subject = "Lost"});
    WaitFor("not recorded by the data log");
  }
  Deliver({.subject = "Kept"});
  ExpectRows("full_subject", "log_in", "Kept;");
}

TEST_F(LoggingTest, TheAttendantTellsOfAFileThatWasSetAside) {
  // Has to come first, as resize_file throws if reports.mdb does not exist.
  NewManager()->Transfer();
  std::filesystem::resize_file(DataFile("reports.mdb"), 100ull << 30);
  Start();
  EXPECT_TRUE(Within([] { return Log("attendant").find(" set aside as " + DataFile("repo_")) != std::string::npos; }));
  EXPECT_THAT(Log("attendant"), HasSubstr(DataFile("reports.mdb")));
}

}  // namespace
