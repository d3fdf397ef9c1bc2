// Mail that is fetched from a provider: ./quillon pop3, the service, and the way from there into a mailbox.
#include <gmock/gmock.h>

#include <random>
#include <set>

#include "platform/smtp/mailbox.h"
#include "platform/smtp/pickup.h"
#include "platform/system/machine.h"
#include "platform/testing/dovecot.h"
#include "platform/testing/files.h"
#include "platform/testing/occurrences.h"
#include "platform/testing/scripted_pop_server.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"
#include "tests/served_suite.h"

namespace {

using namespace std::string_literals;
using suite_testing::IsTagged;
using suite_testing::Letter;
using suite_testing::Program;
using testing::HasSubstr;
using testing::Not;
using testing_support::Dovecot;
using testing_support::ScriptedPopServer;

// Runs the tool that registers mailboxes, the service that fetches from them and the mail server
// together, and checks what reaches the local mailboxes. Typically a test puts mail on a POP
// server of its own, adds the mailbox with the tool, and waits until the mail has arrived and is
// gone from the provider. The fixtures build on each other: one runs the tool and asks for the
// state of the service, the other adds a provider with three users. Accounts, settings and logs
// lie in the folder of one installation, so each step of a test builds on the steps before it.
constexpr char16_t kService[] = u"Fetchwell";

class Pop3Test : public testing::Test {
 protected:
  // Its output, and its exit code in the last line.
  std::string Tool(const std::string& arguments, const std::string& password = Dovecot::kPassword) const {
    // The tool reads the password from its standard input, so this file stands in for the typing.
    // An empty password becomes a bare newline, not an empty input.
    sys::ReplaceFile(Path("typed"), password + "\n");
    // The arguments reach the shell as they are. A caller has to quote what the shell would split
    // or interpret, as the login with a newline below does.
    const std::string command = "cd '" + suite_.folder() + "' && ./quillon-pop3 " + arguments + " <typed >said 2>&1";
    const int status = std::system(command.c_str());
    // Text and exit code share one string, so that one call can be checked for both.
    return Content("said") + "exit " + std::to_string(WEXITSTATUS(status));
  }
  void Add(const std::string& arguments) const { EXPECT_THAT(Tool("add " + arguments), HasSubstr("exit 0")); }

  // Waits for the service too, because the start of the server does not yet mean that the service
  // it looks after is running.
  void Serve() {
    suite_.Start();
    EXPECT_TRUE(suite_.Within([] { return State() == SERVICE_RUNNING; }));
  }
  static DWORD State() {
    sys::ServiceStatus status;
    sys::QueryServiceStatus(kService, &status);
    return status.state;
  }
  std::string Path(const std::string& name) const { return sys::JoinPath(suite_.folder(), name); }
  std::string Content(const std::string& name) const { return sys::ReadWholeFile(Path(name)).value_or(""); }

  suite_testing::ServedSuite suite_;
};

class FetchingTest : public Pop3Test {
 protected:
  FetchingTest() { provider_.Trust(); }
  // Waits until the service has deleted what it fetched, which is the end of a fetch; the arrival
  // of a mail in the mailbox alone does not show that.
  bool IsEmptied(const std::string& user) const {
    return suite_.Within([&] { return provider_.IsEmpty(user); });
  }

  Dovecot provider_{{.users = {"ann", "cy", "dee"}}};
};

TEST_F(FetchingTest, OneCommandIsAllItTakes) {
  provider_.Put("ann", Letter{.subject = "First"}.Text());
  Serve();
  EXPECT_THAT(Tool("add " + provider_.address() + " ann joe@example.com"), HasSubstr("none of your domains"));
  // The refused address must not have led to any fetching, so the log is still empty.
  EXPECT_EQ(Content("log/PopService.log"), "");
  EXPECT_THAT(Tool("add " + provider_.address() + " ann joe@localhost"), HasSubstr("ORVELMON/monitor.log\nexit 0"));
  EXPECT_THAT(suite_.Receive("joe@localhost"), HasSubstr("Subject: First\r\n"));
  EXPECT_TRUE(IsEmptied("ann"));

  provider_.Put("ann", Letter{.subject = "Second"}.Text());
  EXPECT_THAT(Tool("now"), HasSubstr("exit 0"));
  EXPECT_THAT(suite_.Receive("joe@localhost"), HasSubstr("Subject: Second\r\n"));
  EXPECT_TRUE(IsEmptied("ann"));

  // With --by-header the recipients come from the mail and not from the command: joe is named
  // there, but sue gets the mail.
  provider_.Put("ann", Letter{.to = "sue@localhost, x@example.com"}.Text());
  EXPECT_THAT(Tool("add " + provider_.address() + " ann joe@localhost --by-header"), HasSubstr("is replaced"));
  suite_.Receive("sue@localhost");
  // Delivered-To names sue while To names joe and cy. That the mail reaches sue shows that
  // Delivered-To decides when both are there.
  provider_.Put("ann",
                "Return-Path: <bounce@list.example>\r\nDelivered-To: sue@localhost\r\nReceived: by provider; now\r\n" +
                    Letter{.to = "joe@localhost, cy@localhost"}.Text());
  Tool("now");
  const std::string copy = suite_.Receive("sue@localhost");
  EXPECT_THAT(copy, testing::StartsWith("Return-Path: <bounce@list.example>\r\n"));
  // The provider's Return-Path has to stay the only one; the delivery must not put a second one
  // before it.
  EXPECT_EQ(testing_support::Occurrences(copy, "Return-Path"), 1u);

  EXPECT_THAT(Tool("remove " + provider_.address() + " ann"), HasSubstr("exit 0"));
  EXPECT_THAT(Content("Data/fetchwell.xml"), Not(HasSubstr("<login>")));
  // The output is read after the stop, so that it also covers what is written while the server
  // ends.
  suite_.Stop();
  EXPECT_THAT(suite_.service().Output(), Not(HasSubstr("Fetchwell")));
}

TEST_F(FetchingTest, MailArrivesByteForByte) {
  // Some 5 MB of lines that all start with a dot, which POP3 doubles on the way and the client has
  // to undo. Each line holds the offset at which it starts, 0 for the first and 74 for the second,
  // so a lost or repeated piece would show.
  std::string large;
  while (large.size() < 5'000'000) large += "." + std::to_string(large.size()) + std::string(70, 'x') + "\r\n";
  const std::string from = "From: ann@example.com\r\n";
  // Each mail is split where the service is to insert its tag: behind the last header line and
  // before the blank line. The suffix s keeps the NUL byte, at which a plain literal would end.
  // The mail with an empty rest has no blank line at all.
  const std::pair<std::string, std::string> kHeadersAndRests[] = {
      {from, "\r\n.first\r\n.\r\n..\r\n\r\n\r\n"},
      {from + "Subject: \xE4\xFF\r\n", "\r\na\0b\rc\x80\r\n"s},
      {from + "References: " + std::string(3000, 'a') + "\r\n\t" + std::string(3000, 'b') + "\r\n  c\r\n", "\r\nx\r\n"},
      {from + "Subject: alone\r\n", ""},
      {from, "\r\n" + large},
  };
  // A mail without a single byte is fetched as well, and arrives with the tag.
  provider_.Put("ann", "");
  Add(provider_.tls_address() + " ann bob@localhost");
  Serve();
  const std::string tag = "X-ORVEL-FETCHWELL: " + text::ToUtf8(sys::ComputerName()) + "\r\n";
  EXPECT_THAT(suite_.Receive("bob@localhost"), HasSubstr(tag));
  for (const auto& [header, rest] : kHeadersAndRests) {
    // The mail before must be gone from the provider first, so that each round deals with one mail
    // only.
    ASSERT_TRUE(IsEmptied("ann"));
    provider_.Put("ann", header + rest);
    Tool("now");
    std::string mail = suite_.Receive("bob@localhost");
    const size_t mark = mail.find("x-orvel-ql-message-id: ");  // every scanned mail gets it
    ASSERT_NE(mark, mail.npos);
    // Cuts out the whole line up to and including its newline, because its value cannot be
    // foretold.
    mail.erase(mark, mail.find('\n', mark) + 1 - mark);
    // Only the end is compared, since the delivery puts lines of its own on top. The message is
    // cut to 1000 characters because of the 5 MB mail.
    EXPECT_TRUE(mail.ends_with(header + tag + rest)) << mail.substr(0, 1000);
  }
}

TEST_F(FetchingTest, ItIsFilteredButForTheCheckOfItsRecipient) {
  suite_.Configure(u"INSERT INTO antispam2_blacklist (entry, type) VALUES ('*@example.net', 5)");
  suite_.Configure(u"UPDATE antispam2 SET checkvalidto = 1");
  // The header names dee, but the mail is delivered to cy. The check of the recipient objects to
  // just that, which is normal for fetched mail.
  const Letter for_another = {.to = "dee@localhost"};
  provider_.Put("ann", Letter{.from = "eve@example.net"}.Text());
  provider_.Put("cy", for_another.Text());
  Add(provider_.address() + " ann bob@localhost");
  Add(provider_.address() + " cy cy@localhost");
  Serve();
  EXPECT_TRUE(IsTagged(suite_.Receive("bob@localhost")));
  EXPECT_FALSE(IsTagged(suite_.Receive("cy@localhost")));
  // The same mail is tagged when it does not come from the provider, so the check is really on and
  // the fetching made the difference.
  EXPECT_THAT(suite_.Scan(for_another, {"--to", "cy@localhost"}), HasSubstr("tagged"));
  // The tag in the header alone must not earn the exemption when the mail comes from another host.
  const Letter forged = {.to = "dee@localhost",
                         .fields = "X-ORVEL-FETCHWELL: " + text::ToUtf8(sys::ComputerName()) + "\r\n"};
  EXPECT_THAT(suite_.Scan(forged, {"--to", "cy@localhost", "--ip", "192.0.2.1"}), HasSubstr("tagged"));
}

TEST_F(FetchingTest, NoMailIsLostWhenTheServiceIsKilled) {
  constexpr int kKills = 8;
  const std::string users[] = {"ann", "cy", "dee"};
  // Length and content follow from the number, so that a stored mail can be checked without a
  // copy: mail 3 has 2991 times x. The last line shows whether the end is missing.
  const auto body = [](int number) { return std::string(number * 997 % 100'000, 'x') + "\r\nend\r\n"; };
  std::set<int> missing;
  const auto put = [&](int count) {
    for (int i = 0; i < count; ++i) {
      // The size of the set is the next free number, 0, 1, 2 and so on. This holds only while
      // nothing is erased, so the numbers are crossed off after the last call.
      const int number = *missing.insert(int(missing.size())).first;
      provider_.Put(users[number % 3],
                    text::Format("From: a@example.com\r\nSubject: %d\r\n\r\n", number) + body(number));
    }
  };
  const auto submitted = [] { return sys::FindFiles(smtp::PickupFolder(), "*.eml").value().size(); };
  for (const std::string& user : users) Add(provider_.address() + " " + user + " bob@localhost");
  // The files are counted before the first service runs, so the folder has to exist by then. No
  // server is started here, and the mails stay in it.
  smtp::MakePickupFolder();
  std::mt19937 random(std::random_device{}());
  for (int round = 0; round < kKills; ++round) {
    put(12);
    // Between 1 and 12 more files than there are now. The twelve mails just put suffice for that,
    // so the wait below can end.
    const size_t enough = submitted() + 1 + random() % 12;
    // Killed at the end of each round by its destructor, without a chance to clean up.
    const Program service({"pullsvc"});
    ASSERT_TRUE(suite_.Within([&] { return submitted() >= enough; })) << Content("ORVELMON/monitor.log");
    // Up to 5 ms more, so that the kills hit different moments of storing and deleting.
    usleep(random() % 5000);
  }
  // This one is left alone until it has fetched the rest.
  const Program service({"pullsvc"});
  for (const std::string& user : users) ASSERT_TRUE(IsEmptied(user)) << Content("ORVELMON/monitor.log");
  const size_t sent = missing.size();
  const std::vector<std::string> mails = testing_support::FilesIn(smtp::PickupFolder(), "*.eml");
  // A mail that was stored but not yet deleted at the provider is fetched again. With 96 mails, 8
  // kills and 3 mailboxes there may be 96 + 24 = 120 files.
  EXPECT_LE(mails.size(), sent + kKills * std::size(users));  // at most the one that was just being stored
  for (const std::string& mail : mails) {
    const int number = std::stoi(mail.substr(mail.find("Subject: ") + 9));
    EXPECT_TRUE(mail.ends_with("\r\n\r\n" + body(number))) << number;
    // A second copy finds its number erased already, which does no harm.
    missing.erase(number);
  }
  EXPECT_THAT(missing, testing::IsEmpty());
}

TEST_F(Pop3Test, CtrlCEndsTheServiceWhileAServerIsSilent) {
  // Claims to have answered STAT and QUIT without sending anything, so the client waits for a
  // reply that does not come.
  const ScriptedPopServer server([](const std::string& command, testing_support::LineSocket&) {
    return command == "STAT" || command == "QUIT" ? ScriptedPopServer::kAnswered : ScriptedPopServer::kAnswerAsUsual;
  });
  // One download at a time: while ann's is stuck, cy's has to wait, and the last check can tell
  // whether it was begun during the stop.
  suite_.Key(u"Fetchwell").SetNumber(u"SimDownloads", 1);
  for (const char* user : {" ann ", " cy "}) Add(server.address() + user + "bob@localhost");
  Serve();
  // From here on the service is waiting for the silent server, which is the state in which it has
  // to be stopped.
  ASSERT_TRUE(suite_.Within([&] { return std::ranges::count(server.Commands(), "STAT") == 1; }));
  suite_.Stop();
  EXPECT_THAT(Content("ORVELMON/monitor.log"), HasSubstr("Fetchwell has ended"));
  EXPECT_THAT(server.Commands(), Not(testing::Contains("USER cy")));
}

TEST_F(Pop3Test, TheToolChangesNothingAfterAnError) {
  const struct {
    const char *arguments, *password, *error;
  } kCases[] = {
      {"add host ann bob@localhost", "", "the password is empty"},
      {"add host ann bob@localhost", "a\rDELE 1", "the password holds a control character"},
      {"add host 'a\nn' bob@localhost", "x", "the login holds a control character"},
      {"add host '\xE4' bob@localhost", "x", "the login is no text in UTF-8"},
      {"add host ann bob", "x", "bob is no address"},
      {"add host:x ann bob@localhost", "x", "is not of the form"},
      {"remove host ann", "", "names no mailbox ann at host"},
      {"now", "", "the service is not running"},
  };
  // The content before the failing commands, to be compared with what they leave behind.
  const std::string file = Content("Data/fetchwell.xml");
  for (const auto& test : kCases) {
    EXPECT_THAT(Tool(test.arguments, test.password), testing::AllOf(HasSubstr(test.error), HasSubstr("exit 1")));
  }
  EXPECT_EQ(Content("Data/fetchwell.xml"), file);
  // Cut off in the middle, the file can no longer be read. The tool must report that and leave the
  // rest as it is, not begin a new file over it.
  sys::ReplaceFile(Path("Data/fetchwell.xml"), file.substr(0, 500));
  EXPECT_THAT(Tool("add host ann bob@localhost"), testing::AllOf(HasSubstr("cannot be read"), HasSubstr("exit 1")));
  EXPECT_EQ(Content("Data/fetchwell.xml"), file.substr(0, 500));
}

// The next server would take it over, with the account of the tool's caller.
TEST_F(Pop3Test, AServiceThatDoesNotRunYetIsAwaitedWhileTheServerRuns) {
  ScriptedPopServer provider;
  Serve();
  // Stops only the service; the server goes on running, and the tool is called while the service
  // is down.
  sys::ControlService(kService, SERVICE_CONTROL_STOP);
  EXPECT_TRUE(suite_.Within([] { return State() == SERVICE_STOPPED; }));
  EXPECT_THAT(Tool("add " + provider.address() + " ann bob@localhost"), HasSubstr("Its mail is being fetched."));
}

TEST_F(Pop3Test, TheToolLeavesTheStartOfTheServiceToTheServer) {
  // Started without the server, which the tool has to notice: it leaves the service stopped, and
  // the server can start it afterwards.
  ASSERT_EQ(sys::StartService(kService), 0u);
  ASSERT_TRUE(suite_.Within([] { return State() == SERVICE_RUNNING; }));
  EXPECT_THAT(Tool("add 127.0.0.1:1 ann bob@localhost"), HasSubstr("is fetched when ./quillon serve is started"));
  EXPECT_EQ(State(), SERVICE_STOPPED);
  Serve();
}

TEST_F(Pop3Test, TheProgramInstallsAndRemovesItsService) {
  sys::ServiceConfig config;
  ASSERT_EQ(sys::StartService(kService), 0u);
  // No signal is sent, so the second copy has to end by itself, with 1, while the service is
  // started.
  EXPECT_EQ(Program({"pullsvc"}).End(0), 1);
  suite_.Run({"pullsvc", "-uninstall"});
  EXPECT_NE(sys::QueryServiceConfig(kService, &config), 0u);
  EXPECT_EQ(Program({"pullsvc", "-install", "-uninstall"}).End(0), 255);

  // Blanks and a switch within the program's own name must not be taken for arguments, or this
  // call would not install the service.
  const std::string program = "a -uninstall b";
  std::filesystem::create_symlink(Path("pullsvc"), Path(program));
  // The comma at the end continues the list in the next argument, so both names become
  // dependencies.
  suite_.Run({program, "/service", "-dependencies:SMTPSVC,", "Other"});
  ASSERT_EQ(sys::QueryServiceConfig(kService, &config), 0u);
  EXPECT_THAT(config.depends_on, testing::ElementsAre(u"SMTPSVC", u"Other"));
  ASSERT_EQ(sys::StartService(kService), 0u);
  suite_.Run({"pullsvc", "-reinstall"});
  EXPECT_EQ(State(), SERVICE_STOPPED);
}

}  // namespace
