// Mail on its whole way: from a client through ./quillon serve and the scan host into a mailbox or to another server.
#include <gmock/gmock.h>

#include "outside/scanfw/actions.h"
#include "platform/com/stream.h"
#include "platform/smtp/mailbox.h"
#include "platform/smtp/pickup.h"
#include "platform/system/local_socket.h"
#include "platform/system/threads.h"
#include "platform/testing/files.h"
#include "platform/testing/mail_server.h"
#include "platform/testing/processes.h"
#include "platform/testing/smtp_client.h"
#include "tests/serve_test.h"

namespace {

using suite_testing::ServeTest;
using suite_testing::Service;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;
using testing_support::SmtpClient;

constexpr char kMail[] =
    "From: ann@example.com\r\nMessage-ID: <1@example.com>\r\nDate: Sat, 26 Dec 2026 09:00:00 +0000\r\nSubject: "
    "hello\r\n"
    "\r\ntext\r\n";

TEST_F(ServeTest, DeliversAsTheVerdictSays) {
  Service service;
  SmtpClient client(service.address(), "127.0.0.2");
  EXPECT_THAT(client.SendMail("ann@example.com", {"bob@localhost"}, kMail), StartsWith("250"));
  EXPECT_THAT(client.SendMail("change@example.com", {"eve@LOCALHOST"}, kMail), StartsWith("250"));
  // A mail to be deleted is still answered with 250, as it is removed only after it was accepted.
  // Refusal and delay are told to the client at once, with 550 and 451.
  EXPECT_THAT(client.SendMail("delete@example.com", {"joe@localhost"}, kMail), StartsWith("250"));
  EXPECT_THAT(client.SendMail("refuse@example.com", {"joe@localhost"}, kMail), StartsWith("550 5.7.1"));
  EXPECT_THAT(client.SendMail("delay@example.com", {"joe@localhost"}, kMail), StartsWith("451 4.7.1"));
  EXPECT_THAT(client.SendMail("client@example.com", {"max@localhost"}, kMail), StartsWith("250"));
  EXPECT_THAT(WaitForMail("bob@localhost"), HasSubstr(std::string("\r\n") + kMail));
  EXPECT_THAT(WaitForMail("eve@localhost"), HasSubstr("\r\nX-Changed: yes\r\n"));
  EXPECT_THAT(WaitForMail("max@localhost"), HasSubstr("\r\nX-Client: 127.0.0.2\r\n"));
  // Without this wait an empty inbox could just mean that the mail to joe has not been scanned
  // yet.
  WaitFor(service, "scanned after it was accepted: removed");
  EXPECT_THAT(MailOf("joe@localhost"), IsEmpty());

  EXPECT_EQ(service.End(SIGINT), 0);
  EXPECT_THAT(installation_.Hosts(), IsEmpty());
}

TEST_F(ServeTest, PutsSpamIntoTheJunkFolder) {
  installation_.ChooseActions(QLS_ACTION_MOVE_TO_JUNK);
  Service service;
  SmtpClient client(service.address());
  EXPECT_THAT(client.SendMail("ann@example.com", {"bob@localhost"}, "From: ann..b@x\r\n\r\ntext\r\n"),
              StartsWith("250"));
  // The 250 comes before the delivery, so the folder may be looked at only after this line.
  // WaitForMail would not help, for it looks into "new" of the inbox and not of .Junk.
  WaitFor(service, "delivered to bob@localhost");
  EXPECT_THAT(testing_support::FilesIn(smtp::MailboxFolder("bob@localhost") + "/.Junk/new"), testing::SizeIs(1));
}

// Else it would run as if it were new, and let all mail pass.
TEST_F(ServeTest, DoesNotStartWithoutItsSettings) {
  const struct {
    const char* file;
    const char* fault;
  } cases[] = {{"registry.db", "registry.db is damaged"},
               {"config.mdb", "config.mdb is damaged"},
               {"registrykey.ini", "registrykey.ini does not say where the settings are"}};
  for (const auto& c : cases) {
    const std::string path = sys::JoinPath(installation_.folder(), c.file);
    const std::string whole = sys::ReadWholeFile(path).value();
    // The division cuts off the remainder, so about half of the file is kept, in steps of 4096
    // bytes: of 20480 bytes 20480 / 8192 * 4096 = 8192 stay. A file below 8192 bytes becomes
    // empty.
    ASSERT_TRUE(sys::ReplaceFile(path, whole.substr(0, whole.size() / 8192 * 4096)));
    suite_testing::Program service({"quillon-serve"});
    EXPECT_EQ(service.End(0), 1);
    EXPECT_THAT(service.Output(), HasSubstr(c.fault));
    // Made whole again before the next case, so that just one file is damaged at a time and the
    // message names the right one.
    ASSERT_TRUE(sys::ReplaceFile(path, whole));
  }
}

TEST_F(ServeTest, TellsSystemdWhetherItHasStarted) {
  const std::string path = sys::JoinPath(installation_.folder(), "notify");
  const sys::Socket systemd = sys::NewLocalSocket(SOCK_DGRAM);
  sys::ListenAt(systemd, path);
  // It does not wait: with no datagram there recv returns -1, which max turns into 0, and the
  // result is "". So the service must have sent its message by the time its constructor is done.
  const auto told = [&] {
    char text[100];
    return std::string(text, std::max<ssize_t>(0, recv(systemd.descriptor(), text, sizeof text, MSG_DONTWAIT)));
  };
  setenv("NOTIFY_SOCKET", path.c_str(), true);
  const std::u16string address = u"127.0.0.1";
  // An address without a port is not enough to listen at, so this start fails and systemd must
  // hear nothing. With ":0" further down the system picks a free port.
  Service::Set(u"Listen", address);
  suite_testing::Program failing({"quillon-serve"});
  EXPECT_EQ(failing.End(0), 1);
  EXPECT_THAT(installation_.Hosts(), IsEmpty());  // systemd's lines about what it has to kill would hide the cause
  EXPECT_THAT(failing.Output(), HasSubstr("no address to listen at"));
  EXPECT_EQ(told(), "");

  Service::Set(u"Listen", address + u":0");
  const Service service;
  // The running service has its own copy of the environment. Programs that later tests start must
  // not get the variable.
  unsetenv("NOTIFY_SOCKET");
  EXPECT_EQ(told(), "READY=1");
}

TEST_F(ServeTest, MailWaitsForAScanHost) {
  const std::string program = sys::JoinPath(installation_.folder(), "scanhost"), elsewhere = program + ".away";
  ASSERT_TRUE(sys::MoveFile(program, elsewhere, false));
  Service service;
  SmtpClient client(service.address());
  EXPECT_THAT(client.SendMail("change@example.com", {"bob@localhost"}, kMail), StartsWith("250"));
  // The mail has been accepted by now and is kept, not passed on without a verdict. X-Changed
  // below shows that it was scanned once the program was back, without a restart of the service.
  WaitFor(service, "the filters cannot judge it now: the program " + program + " is missing");

  ASSERT_TRUE(sys::MoveFile(elsewhere, program, false));
  EXPECT_THAT(WaitForMail("bob@localhost"), HasSubstr("\r\nX-Changed: yes\r\n"));
}

// The system's journal would break a longer line, and a sender could choose what stands in the next one.
TEST_F(ServeTest, AMailWithManyRecipientsHasFewAndShortLines) {
  Service service;
  const std::string before = service.Output();
  std::vector<std::string> recipients;
  // An address has 240 + 1 to 3 + 10 characters, so all 210 make 53020. Fewer than 10 lines of at
  // most 2000 characters cannot hold them, so the service has to leave some out.
  for (int i = 0; i < 210; ++i) recipients.push_back(std::string(240, 'x') + std::to_string(i) + "@localhost");
  EXPECT_THAT(SmtpClient(service.address()).SendMail("ann@example.com", recipients, kMail), StartsWith("250"));
  WaitFor(service, ": delivered to ");
  // What the service wrote before the mail came is cut off and not counted.
  std::istringstream lines(service.Output().substr(before.size()));
  int count = 0;
  for (std::string line; std::getline(lines, line); ++count) EXPECT_LE(line.size(), 2000u);
  EXPECT_LT(count, 10);
}

TEST_F(ServeTest, MailArrivesWhileNobodyReadsTheOutput) {
  int ends[2];
  ASSERT_EQ(pipe2(ends, O_CLOEXEC), 0);
  const sys::Socket reader(ends[0]);
  const std::string full(32 * 1024, '\n');
  // The kernel may round the size up and returns what it has set. It must be exactly 32768, or the
  // bytes written next would not fill the pipe and the service could still write.
  ASSERT_EQ(fcntl(ends[1], F_SETPIPE_SZ, full.size()), int(full.size()));
  ASSERT_EQ(write(ends[1], full.data(), full.size()), ssize_t(full.size()));

  suite_testing::Program serve({"quillon-serve"}, ends[1]);
  // With this copy closed the service holds the last writing end, so the final read returns even
  // if the pipe is empty.
  close(ends[1]);
  const auto deliver = [&](const std::string& recipient) {
    const com::Ptr<IStream> mail = com::NewMemoryStream(kMail);
    EXPECT_EQ(smtp::PutIntoPickupFolder({"ann@example.com", {recipient}}, mail.get()), S_OK);
    WaitForMail(recipient);
  };
  deliver("bob@localhost");
  std::string output(full);
  // This takes out just the filling and so makes room again. What the service writes from now on
  // is read after its end, and it starts with the line about those that found no room.
  EXPECT_EQ(read(ends[0], output.data(), output.size()), ssize_t(full.size()));
  deliver("eve@localhost");
  EXPECT_EQ(serve.End(SIGINT), 0);
  output.resize(read(ends[0], output.data(), output.size()));
  EXPECT_THAT(output, StartsWith("Lines that nobody has read in time: "));
  EXPECT_THAT(output, HasSubstr("delivered to eve@localhost"));
}

// Each case has an installation of its own: mail that waits there would be scanned in place of the client's.
class EndingTest : public ServeTest, public testing::WithParamInterface<bool> {
 protected:
  // The mail is scanned twice.
  void LetScansEnd(const Service& service) const {
    // Each check lets a scan end, so the second scan is released too, whenever it begins.
    EXPECT_TRUE(installation_.Within([&] {
      installation_.LetScanEnd();
      return service.Output().find("The service has ended.") != std::string::npos;
    }));
  }
};

TEST_P(EndingTest, ComesWithTheLastScanUnlessTheServiceIsAskedTwice) {
  const bool is_asked_twice = GetParam();
  Service service;
  std::string answer;
  {
    // SendMail returns only with the answer, which waits for the filter, so it needs a thread.
    // `answer` is written there and read only after the block in which the thread lives.
    const sys::Thread client(
        [&] { answer = SmtpClient(service.address()).SendMail("wait@example.com", {"bob@localhost"}, kMail); });
    installation_.WaitForScan();
    kill(service.id(), SIGINT);
    // The first signal must have been handled before the second is sent, for two pending SIGINT
    // would merge into one.
    WaitFor(service, "takes no more mail");
    if (!is_asked_twice) LetScansEnd(service);
    EXPECT_EQ(service.End(is_asked_twice ? SIGINT : 0), 0);
  }
  // After a hasty end he hears nothing, or his mail waits for the filters.
  EXPECT_THAT(answer, testing::AnyOf(StartsWith("250"), is_asked_twice ? "" : "250"));
  // A client who was told 250 no longer keeps the mail himself, so it must be in the queue.
  if (is_asked_twice && !answer.empty()) {
    EXPECT_FALSE(testing_support::FilesIn(sys::JoinPath(installation_.folder(), "queue"), "*.mail").empty());
  }
  EXPECT_TRUE(installation_.Within([&] { return testing_support::ProcessesOf(installation_.folder()).empty(); }));
}
INSTANTIATE_TEST_SUITE_P(ServeTest, EndingTest, testing::Bool());

TEST_F(ServeTest, AcceptedMailPassesNoHastyEndUnscanned) {
  {
    Service service;
    const com::Ptr<IStream> mail = com::NewMemoryStream(kMail);
    EXPECT_EQ(smtp::PutIntoPickupFolder({"wait@example.com", {"bob@localhost"}}, mail.get()), S_OK);
    installation_.WaitForScan();
    kill(service.id(), SIGINT);
    WaitFor(service, "takes no more mail");
    EXPECT_EQ(service.End(SIGINT), 0);
  }
  EXPECT_THAT(MailOf("bob@localhost"), IsEmpty());
  installation_.LetScanEnd();
  Service service;
  // This returns only if the new service scans the mail again: the scan that the hasty end broke
  // off does not count as a verdict.
  installation_.WaitForScan();
  installation_.LetScanEnd();
  WaitForMail("bob@localhost");
}

TEST_F(ServeTest, WhatAFilterAddsToMailThatLeavesStaysOutOfMailboxes) {
  testing_support::MailServer next_hop;
  Service::Set(u"NextHop", u"smtp://" + text::FromUtf8(next_hop.address()));
  installation_.MoveAnsweringModuleToOutbound();
  Service service;
  SmtpClient client(service.address());
  EXPECT_THAT(client.SendMail("change@example.com", {"eve@example.org", "bob@localhost"}, kMail), StartsWith("250"));
  // Once this line is there the next hop has the mail, and its list can be read without waiting.
  // One mail had two recipients, and only the copy for eve may bear X-Changed.
  WaitFor(service, "delivered to eve@example.org");
  EXPECT_THAT(WaitForMail("bob@localhost"), HasSubstr(std::string("\r\n") + kMail));
  ASSERT_EQ(next_hop.mails().size(), 1u);
  EXPECT_THAT(next_hop.mails()[0].text, HasSubstr("\r\nX-Changed: yes\r\n"));
}

TEST_F(ServeTest, MailForOthersWaitsForTheNextHopAcrossARestart) {
  testing_support::MailServer next_hop;
  Service::Set(u"NextHop", u"smtp://" + text::FromUtf8(next_hop.address()));
  // The empty command stands for the greeting. Without one the mail for eve has to wait, until
  // "220 welcome" is set between the two runs of the service.
  next_hop.Set("", "");
  next_hop.Set("RCPT TO:<nobody@example.org>", "550 5.1.1 No such user");
  {
    Service service;
    SmtpClient client(service.address());
    EXPECT_THAT(client.SendMail("change@localhost", {"eve@example.org", "nobody@example.org"}, kMail),
                StartsWith("250"));
    WaitFor(service, "not yet delivered to eve@example.org");
    EXPECT_EQ(service.End(SIGTERM), 0);
  }
  next_hop.Set("", "220 welcome");
  Service service;
  WaitFor(service, "delivered to eve@example.org");
  EXPECT_THAT(WaitForMail("change@localhost"), HasSubstr("No such user"));
  ASSERT_EQ(next_hop.mails().size(), 1u);
  EXPECT_THAT(next_hop.mails()[0].recipients, ElementsAre("<eve@example.org>"));
  EXPECT_THAT(next_hop.mails()[0].text, HasSubstr("\r\nX-Changed: yes\r\n"));
}

}  // namespace
