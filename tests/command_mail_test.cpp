// The way of mail for the robot through ./quillon serve. A module answers in its place, to the sender "command".
#include "platform/testing/mail_server.h"
#include "tests/serve_test.h"

namespace {

using suite_testing::Service;
using testing::AllOf;
using testing::ContainsRegex;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::SizeIs;
using testing::StartsWith;
using testing_support::FilesIn;
using testing_support::SmtpClient;

constexpr char kRobot[] = "robot@quillon.invalid";
// The word "secret" tells whether the text of the command was passed on, and the subject "order"
// tells which mail a report is about.
constexpr char kCommand[] = "From: ann@localhost\r\nSubject: order\r\n\r\nPASSWORD: secret;\r\n";

class CommandMailTest : public suite_testing::ServeTest {
 protected:
  // Once no mail is left in the queue, nothing more can arrive from it, so checks that a mailbox
  // lacks something mean something afterwards.
  void WaitForEmptyQueue() const {
    EXPECT_TRUE(installation_.Within([this] { return FilesIn(installation_.folder() + "/queue", "*.mail").empty(); }));
  }
};

TEST_F(CommandMailTest, OnlyRelayClientsCanWriteToTheAddressThatIsSet) {
  Service::Set(u"RelayNetworks", u"127.0.0.1");
  Service service;
  const auto answer = [&](const char* client, const char* recipient) {
    return SmtpClient(service.address(), client).SendMail("command@localhost", {recipient}, kCommand);
  };
  EXPECT_THAT(answer("127.0.0.1", "Robot@Quillon.invalid"), StartsWith("250"));
  // The second matcher is the reply for a foreign recipient, so both refusals must be the same
  // word for word and the reply does not tell that the robot exists.
  EXPECT_THAT(answer("127.0.0.2", kRobot), AllOf(StartsWith("550 5.7.1"), answer("127.0.0.2", "eve@example.org")));
  WaitFor(service, "taken as a command");

  // The running service has to take up the new address by itself, hence the repeated tries. The
  // domain is set with its umlaut and written to in its xn-- form.
  installation_.Configure(u"UPDATE dirrobot_config SET robotaddress = 'robot@Bücher.invalid'");
  EXPECT_TRUE(
      installation_.Within([&] { return answer("127.0.0.1", "robot@xn--bcher-kva.invalid").starts_with("250"); }));
  installation_.Configure(u"UPDATE dirrobot_config SET robotaddress = 'robot@localhost'");
  EXPECT_TRUE(installation_.Within([&] { return answer("127.0.0.1", kRobot).starts_with("550 5.1.2"); }));
  // In a local domain the address stays open to other clients, but their mail is delivered as
  // ordinary mail, with its text, and is not taken as a command.
  EXPECT_THAT(SmtpClient(service.address(), "127.0.0.2").SendMail("ann@example.org", {"robot@localhost"}, kCommand),
              StartsWith("250"));
  EXPECT_THAT(WaitForMail("robot@localhost"), HasSubstr("secret"));
}

TEST_F(CommandMailTest, EndsSilentlyOrWithAReportAndNeverLeaves) {
  testing_support::MailServer next_hop;
  Service::Set(u"NextHop", u"smtp://" + text::FromUtf8(next_hop.address()));
  Service service;
  const std::string socket = sys::RunFolder() + "/submit.sock";
  // A sender who gets a report may have no other mail in the mailbox, as the loop counts all of
  // it. command@localhost can come again in the last case because its earlier mails leave nothing
  // there. That last case shows that the socket is no way for commands, whoever the sender is.
  const struct {
    std::string server;
    std::string sender;
    std::vector<std::string> recipients;
    bool is_taken;
  } cases[] = {
      {service.address(), "command@localhost", {kRobot}, true},
      {service.address(), "command@localhost", {"bob@localhost", kRobot}, true},
      {service.address(), "ann@localhost", {kRobot, "cy@localhost"}, false},
      {service.address(), "di@localhost", {"\"robot\"@quillon.invalid"}, false},
      {service.address(), "ed@localhost", {"robot@quillon.invalid."}, false},
      {service.address(), "abort@localhost", {kRobot}, false},
      {socket, "command@localhost", {kRobot}, false},
  };
  // A report names the subject but must not repeat the text, which holds a password.
  const auto is_report =
      AllOf(HasSubstr("not taken as a command"), ContainsRegex("Subject: .*order"), Not(HasSubstr("secret")));
  for (const auto& c : cases) {
    ASSERT_THAT(SmtpClient(c.server).SendMail(c.sender, c.recipients, kCommand), StartsWith("250"));
    if (!c.is_taken) {
      EXPECT_THAT(WaitForMail(c.sender), is_report);
    }
    // For a command that is taken there is no mail to wait for, so the empty queue is the sign
    // that it is done. For the others it makes sure that a second report would be counted.
    WaitForEmptyQueue();
    EXPECT_THAT(MailOf(c.sender), SizeIs(c.is_taken ? 0 : 1)) << service.Output();
  }
  // Recipients beside the robot get their copy once, whether the command is taken, as with bob, or
  // not, as with cy.
  EXPECT_THAT(MailOf("bob@localhost"), SizeIs(1));
  EXPECT_THAT(MailOf("cy@localhost"), SizeIs(1));
  EXPECT_THAT(FilesIn(installation_.folder() + "/badmail"), IsEmpty());
  // Has to stand before the mail below, whose report does go to the next server.
  EXPECT_THAT(next_hop.mails(), IsEmpty());

  // This sender is not local, so the report leaves through the next server. ElementsAre allows
  // just that one mail, which shows that the command itself stayed.
  ASSERT_THAT(SmtpClient(service.address()).SendMail("ann@example.org", {kRobot}, kCommand), StartsWith("250"));
  WaitFor(service, "delivered to ann@example.org");
  EXPECT_THAT(next_hop.mails(), ElementsAre(testing::Field(&testing_support::TakenMail::text, is_report)));
}

}  // namespace
